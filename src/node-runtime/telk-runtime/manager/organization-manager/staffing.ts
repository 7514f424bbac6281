// The team for an objective: for each role, an employee that the organization has or one that it needs.

import { is } from '../../../../public/common/shapes.js';
import { CONTROL_CHARACTER } from '../../../../public/common/text.js';
import type { StandingOf } from '../../../../public/log/authorship.js';
import {
  getRecord,
  type MaterializedRecord,
  type OperationLog,
} from '../../../../public/log/core.js';
import {
  createCustomCurriculum,
  DIRECTORY_VERSION,
  type DirectoryProfile,
} from '../../../../public/workforce/ai-directory.js';
import { classifyVESKInternalWork } from '../../../common/internal-work-policy.js';
import { givenName, hiredEmployees, isManager } from '../../../workforce/employees.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import type { SourceType } from '../../work-basis/organization-work-context.js';
import type { Barred } from './barred-employees.js';
import { CUSTOM_TEMPLATE, profileFields, specialistProfile } from './employee-records.js';
import { chooseReviewers, chooseRoles, customRoleOf, type FilledRoles } from './role-choice.js';
import { managerRefusal } from './services.js';

/**
 * Engineers whom an objective can ask for by name. When it names both, the first one gets the work.
 */
const NAMED_ENGINEERS = [
  ['KELVO', /\bKELVO\b/i],
  ['Orvan', /\bOrvan\b/i],
] as const;

export interface TeamSlot {
  readonly profile: DirectoryProfile | ReturnType<typeof customProfile>;
  readonly employeeId: string | null;
  readonly employeeName: string;
  readonly requiresNewEmployee: boolean;
  readonly scope: 'ai.reason';
  readonly stage: 'lead' | 'independent-review';
}

function customProfile(objective: string) {
  const title = customRoleOf(objective);
  return {
    id: CUSTOM_TEMPLATE,
    name: `VESK Custom — ${title}`,
    title,
    department: 'Custom',
    mission: 'Prepare source-verified, reviewable work only',
    knowledgeScope: 'Approved organization evidence',
  };
}

/** What a slot's profile puts into a new employee's record. */
export function hiringFields({ profile }: TeamSlot) {
  if (!('knowledgeScope' in profile)) return profileFields(profile);
  const { id, name, title, department, mission, knowledgeScope } = profile;
  return {
    name,
    role: title,
    templateId: id,
    department,
    directoryVersion: DIRECTORY_VERSION,
    trainingPlan: createCustomCurriculum(title, mission, knowledgeScope),
  };
}

function findEmployee(
  staff: readonly MaterializedRecord[],
  { id, title }: TeamSlot['profile'],
  objective: string,
  barred: Barred,
): MaterializedRecord | undefined {
  const everybody = staff.filter(
    ({ values }) => values.templateId === id && (id !== CUSTOM_TEMPLATE || values.role === title),
  );
  const open = everybody.filter((employee) => !barred.has(employee.id));
  // A barred employee still fills the role. Otherwise a twin would be hired, and enrolled.
  const inRole = open.length > 0 ? open : everybody;
  const named =
    id === 'software-engineer' && NAMED_ENGINEERS.find(([, word]) => word.test(objective));
  return (named && inRole.find(({ values }) => values.name === named[0])) || inRole[0];
}

export function filledRoles(staff: readonly MaterializedRecord[], barred: Barred): FilledRoles {
  const roles = { open: new Set<unknown>(), barred: new Set<unknown>() };
  for (const { id, values } of staff) {
    roles[barred.has(id) ? 'barred' : 'open'].add(values.templateId);
  }
  return roles;
}

type Log = Pick<LoadedOrganization, 'ops' | 'standing'>;

/**
 * Whom work can be given to. It is done in the owner's name and brings a grant, so employees whom an
 * editor has added don't count. Barred ones also count in the roles that stay taken because of them: a twin
 * would be hired in their place, and enrolled.
 */
export function staffOf(organization: Log, barred: Barred): readonly MaterializedRecord[] {
  const staff = hiredEmployees(organization).filter((employee) => !isManager(employee));
  const inTakenRoles = [...barred].flatMap(([id, roles]) => {
    const employee = getRecord(organization.ops, 'ai-employee', id);
    return employee
      ? roles.map((templateId) => ({ ...employee, values: { ...employee.values, templateId } }))
      : [];
  });
  return [...staff, ...inTakenRoles];
}

/** What VESK calls an employee. An editor can have written anything into the name. */
export const nameOf = (
  organization: Pick<Log, 'standing'>,
  employee: MaterializedRecord,
  profile: TeamSlot['profile'],
): string => givenName(organization, employee) || profile.name;

export function planVESKStaffing(options: {
  readonly objective: unknown;
  readonly ops: OperationLog;
  readonly standing: StandingOf;
  readonly organizationId: string;
  /** The kind of the record that the objective is to review, if it is one. */
  readonly sourceType?: SourceType | undefined;
  readonly barred?: Barred;
}) {
  const { objective: stated, ops, standing, organizationId, sourceType } = options;
  const barred: Barred = options.barred ?? new Map();
  if (
    !is.text({ max: 900 })(stated) ||
    stated.trim().length < 12 ||
    CONTROL_CHARACTER.test(stated)
  ) {
    throw managerRefusal(400, 'Concrete organizational work objective required');
  }
  const objective = stated.trim();
  const staff = staffOf({ ops, standing }, barred);
  const roles = sourceType
    ? chooseReviewers(objective, sourceType, filledRoles(staff, barred))
    : chooseRoles(objective);
  const team = roles.map((role, place): TeamSlot => {
    const profile = specialistProfile(role) ?? customProfile(objective);
    const employee = findEmployee(staff, profile, objective, barred);
    return {
      profile,
      employeeId: employee?.id ?? null,
      employeeName: employee ? nameOf({ standing }, employee, profile) : profile.name,
      requiresNewEmployee: !employee,
      scope: 'ai.reason',
      stage: place === 0 ? 'lead' : 'independent-review',
    };
  });
  const internalPolicy = classifyVESKInternalWork(objective);
  const riskHeld = !internalPolicy.safeForSharedAssignment;
  return { organizationId, objective, riskHeld, internalPolicy, team };
}
