// How an owner gets a manager, a roster and handed-over roles. Each call can be repeated at will.

import { randomUUID } from 'node:crypto';
import type { Fields } from '../../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { type Infer, is } from '../../../../public/common/shapes.js';
import { cutText } from '../../../../public/common/text.js';
import {
  createCustomCurriculum,
  DIRECTORY_VERSION,
  type DirectoryProfile,
} from '../../../../public/workforce/ai-directory.js';
import {
  MANAGER_ROLE,
  MANAGER_TEMPLATE,
  newManagerId,
} from '../../../../public/workforce/named-employees.js';
import { isRightful, vouchedText } from '../../../../public/workforce/vouched.js';
import {
  memberByUserId,
  organizationById,
  readAccounts,
} from '../../../accounts/auth-service/database.js';
import { sha256Hex } from '../../../common/digests.js';
import { organizationKey, roomProof } from '../../../common/envelopes.js';
import {
  activeEmployee,
  hiredEmployees,
  isManager,
  isRevoked,
} from '../../../workforce/employees.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import type { RoomChange } from '../../../workspace/room-writer.js';
import {
  CUSTOM_TEMPLATE,
  employeeChange,
  MOST_EMPLOYEES,
  newEmployee,
  profileFields,
  specialistProfile,
} from './employee-records.js';
import { identityOf, managerToKeep, othersStepAside } from './one-manager.js';
import { type ManagerServices, managerRefusal, mutate, requireAuthority } from './services.js';

const trimmedText =
  (min: number, max = Infinity) =>
  (value: unknown): value is string =>
    typeof value === 'string' && is.text({ min, max })(value.trim());

const CustomRole = is.exact({
  name: trimmedText(3, 90),
  role: trimmedText(6, 120),
  department: is.text(),
  instructions: (value): value is string => trimmedText(50)(value) && value.length <= 3000,
  knowledgeScope: (value): value is string => trimmedText(15)(value) && value.length <= 1800,
});
type CustomRole = Infer<typeof CustomRole>;

const provisioned = (
  services: ManagerServices,
  organizationId: string,
  employeeId: string,
  fields: Fields,
): RoomChange =>
  newEmployee(services, organizationId, employeeId, {
    ...fields,
    scopeOrganizationId: organizationId,
    externalToolsEnabled: false,
  });

/** Under the lock, since a member's first push creates the room too. */
const ensureRoom = (
  { root, rooms, withLock }: ManagerServices,
  { organizationId, requester }: Asker,
) =>
  withLock(organizationId, async () => {
    if (await rooms.roomState(organizationId)) return;
    const organization = organizationById((await readAccounts(root)).orgs, organizationId);
    if (!organization || memberByUserId(organization.members, requester.userId)?.role !== 'owner') {
      throw managerRefusal(403, 'Current organization owner no longer exists');
    }
    const key = organizationKey(organization.secret);
    if (!key) throw managerRefusal(503, 'Organization encryption key invalid');
    await rooms.writeRoom(organizationId, { proof: roomProof(key), messages: [] });
  });

export async function ensureManager(services: ManagerServices, asker: Asker) {
  requireAuthority(asker, 'owner');
  const { organizationId } = asker;
  await ensureRoom(services, asker);
  const outcome = await mutate(services, organizationId, async (organization) => {
    const manager = await managerToKeep(services, asker, organization);
    if (manager) {
      // An editor may have deleted or revoked the manager, or brought back a deleted one, or the owner who
      // made it may have left. Writing its identity anew makes it this owner's manager.
      const isOurs = !isRevoked(manager) && isRightful(organization.standing, manager, isManager);
      return {
        changes: [
          ...(isOurs ? [] : [employeeChange(manager.id, identityOf(organization, manager))]),
          ...othersStepAside(organization, manager.id),
        ],
        answer: { employeeId: manager.id, created: false },
      };
    }
    const employeeId = newManagerId(organization.ops, organizationId);
    const change = provisioned(services, organizationId, employeeId, {
      name: 'VESK',
      role: 'Organization AI Manager',
      templateId: MANAGER_TEMPLATE,
      department: 'Executive & AI Workforce',
      directoryVersion: DIRECTORY_VERSION,
      managementRole: MANAGER_ROLE,
      managerInstanceScope: 'independent-organization',
      workflowAutonomyEnabled: false,
      knowledgeScope: 'This organization only; no inherited parent data',
    });
    const changes = [change, ...othersStepAside(organization, employeeId)];
    return { changes, answer: { employeeId, created: true } };
  });
  return {
    organizationId,
    ...outcome,
    managerName: 'VESK',
    scope: 'organization-independent',
    enrollmentRequired: true,
  };
}

export interface RosterOrder extends Asker {
  readonly templates?: unknown;
  readonly custom?: unknown;
}

function readRoster({ templates = [], custom = [] }: RosterOrder) {
  if (
    !is.list(is.anything)(templates) ||
    !is.list(is.anything, { max: 2 })(custom) ||
    !is.integer({ min: 1, max: 10 })(templates.length + custom.length)
  ) {
    throw managerRefusal(400, 'Provision 1-10 distinct employee profiles per request');
  }
  const profiles = [...new Set(templates)].flatMap((id) => specialistProfile(id) ?? []);
  if (profiles.length < templates.length) {
    throw managerRefusal(400, 'Unknown or duplicate directory role');
  }
  if (!is.list(CustomRole)(custom)) {
    throw managerRefusal(400, 'Detailed professional custom role profile required');
  }
  return { profiles, custom };
}

const directoryFields = (profile: DirectoryProfile) => ({
  ...profileFields(profile),
  instructions: cutText(
    `Act as the ${profile.title} for this organization. Work from its approved sources; produce actual auditable deliverables, independent checks, evidence references and unresolved exceptions.`,
    1000,
  ),
  knowledgeScope: 'Approved knowledge for this organization and the universal occupational library',
});

function customFields(entry: CustomRole) {
  const [name, role] = [entry.name.trim(), entry.role.trim()];
  const [instructions, knowledgeScope] = [entry.instructions.trim(), entry.knowledgeScope.trim()];
  return {
    name,
    role,
    templateId: CUSTOM_TEMPLATE,
    department: entry.department.trim(),
    instructions,
    knowledgeScope,
    customRoleKey: sha256Hex(`custom-role-v1:${name.toLowerCase()}:${role.toLowerCase()}`),
    trainingPlan: createCustomCurriculum(role, instructions, knowledgeScope),
  };
}

export async function ensureRoster(services: ManagerServices, order: RosterOrder) {
  requireAuthority(order, 'owner');
  const { organizationId, requester } = order;
  const { profiles, custom } = readRoster(order);
  await ensureManager(services, order);
  const outcome = await mutate(services, organizationId, (organization) => {
    const present = hiredEmployees(organization);
    const templateIds = new Set(present.map(({ values }) => values.templateId));
    const roleKeys = new Set(present.map(({ values }) => values.customRoleKey));
    const changes: RoomChange[] = [];
    const created: { employeeId: string; templateId?: string; customRoleKey?: string }[] = [];
    const reused: ({ templateId: string } | { name: string })[] = [];
    function hire(fields: object): string {
      const employeeId = randomUUID();
      const record = { ...fields, createdByOwnerId: requester.userId };
      changes.push(provisioned(services, organizationId, employeeId, record));
      return employeeId;
    }

    for (const profile of profiles) {
      const templateId = profile.id;
      if (templateIds.has(templateId)) reused.push({ templateId });
      else created.push({ employeeId: hire(directoryFields(profile)), templateId });
    }
    for (const entry of custom) {
      const fields = customFields(entry);
      const { customRoleKey } = fields;
      if (roleKeys.has(customRoleKey)) reused.push({ name: entry.name });
      else created.push({ employeeId: hire(fields), customRoleKey });
      roleKeys.add(customRoleKey);
    }
    if (present.length + changes.length > MOST_EMPLOYEES) {
      throw managerRefusal(429, 'Organization workforce capacity reached');
    }
    return { changes, answer: { created, reused } };
  });
  return {
    schema: 'wovent.organization-roster-provisioning.v1',
    organizationId,
    ...outcome,
    encrypted: true,
    trainingPlanGenerated: true,
    qualifiedEmployeesAdded: 0,
    executionGrantsAdded: 0,
    sourceMemoriesCopied: 0,
  };
}

/** Only the directory role crosses over: no instructions, training, knowledge or grants. */
export async function importApprovedRole(
  services: ManagerServices,
  order: Asker & { readonly handoffId: string },
) {
  requireAuthority(order, 'owner');
  const { organizationId, requester, handoffId } = order;
  if (!isUuidInAnyCase(handoffId)) throw managerRefusal(400, 'Accepted role handoff ID required');
  const { fromOrganizationId, toOrganizationId, sourceEmployeeId } =
    await services.verifyApprovedRoleHandoff({
      organizationId,
      requesterUserId: requester.userId,
      handoffId,
    });
  if (
    toOrganizationId !== organizationId ||
    ![fromOrganizationId, sourceEmployeeId].every(isUuidInAnyCase)
  ) {
    throw managerRefusal(403, 'Role transfer authority did not bind both organizations');
  }
  const sourceOrganization = await services.loadOrganization(fromOrganizationId);
  const source = activeEmployee(sourceOrganization, sourceEmployeeId);
  if (!source) throw managerRefusal(409, 'Source employee no longer exists or was revoked');
  // Both owners agreed on a role, which the other organization's editors can change since.
  const templateId = vouchedText(sourceOrganization.standing, source, 'templateId');
  const profile = specialistProfile(templateId);
  if (!profile) {
    throw managerRefusal(
      422,
      'Only existing verified directory role templates may cross organizations',
    );
  }

  await ensureManager(services, order);
  const outcome = await mutate(services, organizationId, (organization) => {
    const employees = hiredEmployees(organization);
    const earlier = employees.find(({ values }) => values.roleMobilityHandoffId === handoffId);
    if (earlier) return { changes: [], answer: { employeeId: earlier.id, created: false } };
    if (employees.length >= MOST_EMPLOYEES) {
      throw managerRefusal(429, 'Target workforce is at capacity');
    }
    const employeeId = randomUUID();
    const change = provisioned(services, organizationId, employeeId, {
      ...profileFields(profile),
      name: `${profile.name} · ${employeeId.slice(0, 6)}`,
      roleMobilityHandoffId: handoffId,
      sourceRoleTemplateId: profile.id,
      sourceOrganizationId: fromOrganizationId,
      roleMobilityMode: 'independent-template-instantiation',
      originalTrainingNotTransferred: true,
      sourcePermissionsInherited: false,
      sourceMemoryInherited: false,
    });
    return { changes: [change], answer: { employeeId, created: true } };
  });
  return {
    organizationId,
    ...outcome,
    roleTemplateId: profile.id,
    sourceEmployeeUntouched: true,
    sourceMemoryTransferred: false,
    sourceToolGrantsTransferred: false,
    professionalCompetenceCertified: false,
  };
}
