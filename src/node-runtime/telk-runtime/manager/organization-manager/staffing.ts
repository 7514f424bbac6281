// The team for an objective: for each role, an employee that the organization has or one that it needs.

import { is } from '../../../../public/common/shapes.js';
import { CONTROL_CHARACTER, textOf } from '../../../../public/common/text.js';
import type { StandingOf } from '../../../../public/log/authorship.js';
import {
  getRecord,
  historyOf,
  type MaterializedRecord,
  type OperationLog,
} from '../../../../public/log/core.js';
import {
  createCustomCurriculum,
  DIRECTORY_VERSION,
  type DirectoryProfile,
} from '../../../../public/workforce/ai-directory.js';
import {
  classifyVESKInternalWork,
  type InternalWorkVerdict,
} from '../../../common/internal-work-policy.js';
import { hiredEmployees, isManager } from '../../../workforce/employees.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import type { SourceType } from '../../work-basis/organization-work-context.js';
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

interface CustomProfile
  extends Pick<DirectoryProfile, 'id' | 'name' | 'title' | 'department' | 'mission'> {
  readonly knowledgeScope: string;
}

export interface TeamSlot {
  readonly profile: DirectoryProfile | CustomProfile;
  readonly employeeId: string | null;
  readonly employeeName: string;
  readonly requiresNewEmployee: boolean;
  readonly scope: 'ai.reason';
  readonly stage: 'lead' | 'independent-review';
}

interface StaffingPlan {
  readonly organizationId: string;
  readonly objective: string;
  readonly riskHeld: boolean;
  readonly internalPolicy: InternalWorkVerdict;
  readonly team: readonly TeamSlot[];
}

function customProfile(objective: string): CustomProfile {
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
  barred: ReadonlySet<string>,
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

export function filledRoles(
  staff: readonly MaterializedRecord[],
  barred: ReadonlySet<string>,
): FilledRoles {
  const roles = { open: new Set<unknown>(), barred: new Set<unknown>() };
  for (const { id, values } of staff) {
    roles[barred.has(id) ? 'barred' : 'open'].add(values.templateId);
  }
  return roles;
}

type Log = Pick<LoadedOrganization, 'ops' | 'standing'>;

/** An employee in the directory role that those in charge gave them, whatever editors have changed since. */
function inGivenRole({ ops, standing }: Log, id: string): MaterializedRecord | null {
  const employee = getRecord(ops, 'ai-employee', id);
  const { isLeftAs } = standing('ai-employee', id);
  const roles = new Set(historyOf(ops)('ai-employee', id).map(({ patch }) => patch?.templateId));
  const templateId = [...roles].find(
    (role) => specialistProfile(role) && isLeftAs('templateId', role),
  );
  return employee && templateId
    ? { ...employee, values: { ...employee.values, templateId } }
    : null;
}

/**
 * Whom work can be given to. It is done in the owner's name and brings a grant, so employees whom an
 * editor has added don't count. Barred ones still do once an editor has changed or deleted them: a twin
 * would be hired in their place, and enrolled.
 */
export function staffOf(
  organization: Log,
  barred: ReadonlySet<string>,
): readonly MaterializedRecord[] {
  const staff = hiredEmployees(organization).filter((employee) => !isManager(employee));
  const known = new Set(staff.map(({ id }) => id));
  const changed = [...barred].filter((id) => !known.has(id));
  return [...staff, ...changed.flatMap((id) => inGivenRole(organization, id) ?? [])];
}

export function planVESKStaffing(options: {
  readonly objective: unknown;
  readonly ops: OperationLog;
  readonly standing: StandingOf;
  readonly organizationId: string;
  /** The kind of the record that the objective is to review, if it is one. */
  readonly sourceType?: SourceType | undefined;
  /** Employees whose permission an owner has revoked. */
  readonly barred?: ReadonlySet<string>;
}): StaffingPlan {
  const { objective: stated, ops, standing, organizationId, sourceType } = options;
  const { barred = new Set<string>() } = options;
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
      employeeName: employee ? textOf(employee.values.name) : profile.name,
      requiresNewEmployee: !employee,
      scope: 'ai.reason',
      stage: place === 0 ? 'lead' : 'independent-review',
    };
  });
  const internalPolicy = classifyVESKInternalWork(objective);
  const riskHeld = !internalPolicy.safeForSharedAssignment;
  return { organizationId, objective, riskHeld, internalPolicy, team };
}
