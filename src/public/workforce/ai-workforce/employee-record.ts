// What the hiring dialog writes of an employee.

import { listOf } from '../../common/fields.js';
import { cutText, textOf } from '../../common/text.js';
import { ASSISTANT_PROFILE } from '../ai-directory/assistant.js';
import {
  createCustomCurriculum,
  createRoleCurriculum,
  DIRECTORY_VERSION,
  type DirectoryProfile,
  directoryPreset,
} from '../ai-directory.js';
import { INTEGRATIONS } from '../ai-role-catalog.js';
import { MANAGER_ROLE } from '../named-employees.js';

type Values = Readonly<Record<string, unknown>>;

const trimmed = (value: unknown, most: number): string => cutText(textOf(value).trim(), most);

export function validateAIEmployee(input: Values) {
  const texts = {
    name: trimmed(input.name, 90),
    role: trimmed(input.role, 120),
    department: trimmed(input.department, 90),
    instructions: trimmed(input.instructions, 6000),
    knowledgeScope: trimmed(input.knowledgeScope, 2000),
  };
  if (!texts.name || !texts.role || texts.instructions.length < 12) {
    throw new Error('Provide a name, role, and detailed responsibilities');
  }
  const requested = [...new Set(listOf(input.requestedAccess))];
  return {
    ...texts,
    requestedAccess: requested.filter((entry) => INTEGRATIONS.some((known) => known === entry)),
    status: 'configured',
    executionState: 'not-provisioned',
    lastUpdated: new Date().toISOString(),
  };
}

type ValidEmployee = ReturnType<typeof validateAIEmployee>;

function planOf(entered: ValidEmployee, profile: DirectoryProfile | undefined, stored: Values) {
  const keepsPlan = !profile || profile.id === stored.templateId;
  if (keepsPlan && Array.isArray(stored.trainingPlan)) return stored.trainingPlan;
  return profile
    ? createRoleCurriculum(profile.id)
    : createCustomCurriculum(entered.role, entered.instructions, entered.knowledgeScope);
}

/**
 * The `templateId` of an employee whose role isn't in the directory, as is the case with some older
 * roles. It is kept.
 */
const unlistedTemplate = ({ templateId }: Values): string => {
  const id = textOf(templateId);
  return directoryPreset(id) ? '' : id;
};

const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

/**
 * The fields to write. One that the form didn't change is left out, because writing it again would
 * undo what another device has changed since. The exception is a field that an editor wrote last:
 * an owner or admin who saves the form confirms its value by writing it again.
 *
 * @param edit the employee's values when the form was opened and now, and whether the node, an
 * owner or an admin wrote a field last
 */
export function employeePatch(
  entered: ValidEmployee,
  profile: DirectoryProfile | undefined,
  edit?: {
    readonly opened: Values;
    readonly stored: Values;
    readonly isVouched?: (field: string) => boolean;
  },
): Values {
  const { opened = {}, stored = {}, isVouched = () => true } = edit ?? {};
  const fields = {
    ...entered,
    executionState: stored.executionState ?? entered.executionState,
    // The form doesn't show it, so nobody could confirm what an editor has written there.
    templateId: profile?.id ?? (isVouched('templateId') ? unlistedTemplate(stored) : ''),
    ...(profile && { directoryVersion: DIRECTORY_VERSION }),
    trainingPlan: planOf(entered, profile, stored),
    curriculumStatus: profile ? 'prepared-not-certified' : 'custom-awaiting-training',
    ...(!edit && {
      createdAt: entered.lastUpdated,
      providerState: 'awaiting-employee-node-enrollment',
    }),
    ...(profile?.id === ASSISTANT_PROFILE.id && {
      providerState: stored.providerState ?? 'requires-tenant-scoped-vesk-node-enrollment',
      managementRole: MANAGER_ROLE,
      intelligenceProvider: 'existing-vesk-telk-si',
      tenantIsolation: 'organization-key-and-independent-node-grant',
    }),
  };
  return Object.fromEntries(
    Object.entries(fields).filter(
      ([name, value]) =>
        (!isSame(value, stored[name]) && !isSame(value, opened[name])) ||
        (isSame(value, stored[name]) && !isVouched(name)),
    ),
  );
}
