// Plans the soap client's AI workforce: the employees that are missing, and for each five lessons, a
// source orientation and an assignment. All are drafts; nothing is approved, granted or trained.

import { isFernwickWorkspace } from '../../common/feature-organizations.js';
import { cutText } from '../../common/text.js';
import { itemsByType, type MaterializedRecord } from '../../log/core.js';
import {
  createRoleCurriculum,
  DIRECTORY_VERSION,
  directoryPreset,
} from '../../workforce/ai-directory.js';
import {
  isActive,
  MANAGER_ROLE,
  MANAGER_TEMPLATE,
  newManagerId,
} from '../../workforce/named-employees.js';
import { rightfulOnes } from '../../workforce/vouched.js';
import {
  createPlanner,
  DIGEST_OF_CONTENT,
  type PackWorkspace,
  type Planner,
} from '../pack-planner.js';
import {
  DEFAULT_COMPETENCY,
  SPECIALTY_PROTOCOL,
} from './fernwick-workforce-onboarding/competencies.js';
import { SOP_BOUNDS } from './fernwick-workforce-onboarding/manuals.js';
import { type FernwickRole, fernwickRoles } from './fernwick-workforce-onboarding/roster.js';
import {
  SOAP_CLIENT_SETTINGS,
  type SoapClientSettings,
} from './fernwick-workforce-onboarding/settings.js';
import {
  instructionsFor,
  lessonText,
  type RoleFacts,
  TRACKS,
} from './fernwick-workforce-onboarding/texts.js';

export { FERNWICK_ROSTER } from './fernwick-workforce-onboarding/roster.js';
export { fernwickRoles, isFernwickWorkspace };

export const FERNWICK_PACK = 'fernwick-soap-workforce-20261119-v2';
const EARLIER_PACK = 'fernwick-soap-workforce-20261119-v1';
export const MISSING_EVIDENCE = 'Company document evidence is missing for';

const MANAGER_FIELDS = {
  managementRole: MANAGER_ROLE,
  intelligenceProvider: 'existing-vesk-telk-si',
  tenantIsolation: 'organization-key-and-independent-node-grant',
};

export type FernwickWorkforcePlan = Awaited<ReturnType<typeof buildFernwickPlan>>;

interface Planning {
  readonly planner: Planner;
  readonly organizationId: string;
  readonly managerId: string;
  readonly now: string;
}

/** The employee who already fills a role. A namesake from elsewhere is never taken over. */
function holderOf(
  { name, id }: FernwickRole,
  employees: readonly MaterializedRecord[],
  { id: organizationId, standing }: PackWorkspace,
): MaterializedRecord | undefined {
  // An editor may have made another manager or a namesake since.
  const find = (test: (each: MaterializedRecord) => boolean): readonly MaterializedRecord[] =>
    standing ? rightfulOnes(standing, employees, test) : employees.filter(test);
  if (id === MANAGER_TEMPLATE) {
    // The node has made every organization its manager before any pack is installed.
    const [manager] = find((each) => each.values.managementRole === MANAGER_ROLE && isActive(each));
    if (manager) return manager;
  }
  const [holder, another] = find(
    ({ values }) =>
      typeof values.name === 'string' && values.name.toLowerCase() === name.toLowerCase(),
  );
  if (another) throw new Error(`Duplicate organization employee: ${name}`);
  if (!holder) return undefined;
  const { fernwickPack, templateId, scopeOrganizationId } = holder.values;
  const isFromEarlierPack =
    fernwickPack === EARLIER_PACK && templateId === id && scopeOrganizationId === organizationId;
  if (fernwickPack === FERNWICK_PACK || isFromEarlierPack) return holder;
  throw new Error(`Existing employee ${name} must be reconciled before import`);
}

const sourceKeyOf = (name: string): string => `${FERNWICK_PACK}:source:${name}`;

/**
 * The pack's own employee for a role, by another name since. Hired anew, the role would have two
 * employees, and the second no lessons.
 */
function renamedHolder(
  { name }: FernwickRole,
  employees: readonly MaterializedRecord[],
  planner: Planner,
): MaterializedRecord | undefined {
  const source = planner.find('ai-knowledge', 'fernwickKnowledgeKey', sourceKeyOf(name));
  return employees.find(({ id }) => id === source?.values.employeeId);
}

function factsOf(role: FernwickRole, settings: SoapClientSettings): RoleFacts {
  const manualDigest = settings.digestOf(role.manual);
  if (!manualDigest) throw new Error(`${MISSING_EVIDENCE} ${role.manual}`);
  return {
    ...role,
    manualPath: settings.pathOf(role.manual),
    manualDigest,
    productStudio: settings.productStudio,
    procedure: SOP_BOUNDS[role.manual],
    competency: SPECIALTY_PROTOCOL[role.name] ?? DEFAULT_COMPETENCY,
  };
}

function planEmployee(planning: Planning, facts: RoleFacts): string {
  const { planner, organizationId, managerId, now } = planning;
  const isManager = facts.id === MANAGER_TEMPLATE;
  const record = {
    name: facts.name,
    role: facts.role,
    department: facts.department,
    instructions: instructionsFor(facts),
    templateId: facts.id,
    directoryVersion: DIRECTORY_VERSION,
    knowledgeScope:
      'Owner-approved Fernwick product, botanical, formula, QA, label, finance, sales and safety records ONLY.',
    requestedAccess: [],
    trainingPlan: createRoleCurriculum(facts.id),
    status: 'configured',
    executionState: 'not-provisioned',
    curriculumStatus: 'prepared-not-certified',
    providerState: 'requires-explicit-employee-node-enrollment',
    ...(isManager && MANAGER_FIELDS),
    fernwickPack: FERNWICK_PACK,
    scopeOrganizationId: organizationId,
    createdAt: now,
    externalActionsAuthorized: false,
    professionallyCertified: false,
  };
  return planner.add('ai-employee', record, isManager ? managerId : undefined);
}

function planTeaching(planning: Planning, facts: RoleFacts, employeeId: string): void {
  const { planner, organizationId, now } = planning;
  const { name, role, deliverable, manualPath } = facts;
  const subject = { employeeId, employeeName: name, scopeOrganizationId: organizationId };
  const unreviewedSource = {
    sourceSha256: DIGEST_OF_CONTENT,
    referenceDocumentSha256: facts.manualDigest,
    sourceVerificationState: 'original-sha256-recorded-awaiting-owner-review',
    reviewState: 'pending',
  };
  for (const track of TRACKS) {
    planner.addOnce('ai-training', 'fernwickTrainingKey', {
      ...subject,
      moduleId: track.moduleId,
      kind: track.kind,
      title: `${track.title} — ${name}`,
      content: lessonText(facts, track),
      sourceRef: cutText(manualPath, 1200),
      ...unreviewedSource,
      submittedAt: now,
      fernwickTrainingKey: `${FERNWICK_PACK}:${name}:${track.moduleId}`,
      packVersion: FERNWICK_PACK,
      modelWeightsUpdated: false,
      professionallyCertified: false,
      externalActionsAuthorized: false,
    });
  }
  planner.addOnce('ai-knowledge', 'fernwickKnowledgeKey', {
    ...subject,
    title: `Company source orientation — ${role}`,
    content: `Fernwick ${role}. Deliver ${deliverable}. Verify the current revision of ${manualPath} and actual product or batch data with owner; company-only scope; no external action.`,
    reference: manualPath,
    ...unreviewedSource,
    fernwickKnowledgeKey: sourceKeyOf(name),
    packVersion: FERNWICK_PACK,
    externalActionsAuthorized: false,
  });
  planner.addOnce('ai-assignment', 'fernwickAssignmentKey', {
    ...subject,
    title: `Fernwick · ${role} · owner source verification`,
    description: `Verify real approved ${manualPath} and prepare proposed ${deliverable.replace(/^an? /, '')} with version, lot and quality evidence. No external action or certified decision.`,
    state: 'awaiting-executor',
    reviewState: 'human-review-required',
    createdAt: now,
    fernwickAssignmentKey: `${FERNWICK_PACK}:assignment:${name}`,
    packVersion: FERNWICK_PACK,
    externalActionAuthorized: false,
  });
}

/**
 * Builds the plan without writing anything. It leaves out the records that the workspace already
 * has.
 */
export async function buildFernwickPlan(workspace: PackWorkspace, settings = SOAP_CLIENT_SETTINGS) {
  if (!isFernwickWorkspace(workspace, settings.client)) {
    throw new Error('Only the registered Fernwick business organization can install this pack');
  }
  const employees = itemsByType(workspace.ops, 'ai-employee');
  const planner = createPlanner(workspace);
  const planning = {
    planner,
    organizationId: workspace.id,
    managerId: newManagerId(workspace.ops, workspace.id),
    now: new Date().toISOString(),
  };

  const summary = fernwickRoles().map((row) => {
    if (!directoryPreset(row.id)) throw new Error(`Missing Wovent role: ${row.id}`);
    const holder = holderOf(row, employees, workspace) ?? renamedHolder(row, employees, planner);
    const facts = factsOf(row, settings);
    planTeaching(planning, facts, holder?.id ?? planEmployee(planning, facts));
    const { name, role, department, manualPath } = facts;
    return { name, role, department, sourceRef: manualPath };
  });

  return {
    schema: 'wovent.fernwick.workforce-plan.v1',
    pack: FERNWICK_PACK,
    organizationId: workspace.id,
    organizationName: workspace.name,
    employeeCount: summary.length,
    changes: await planner.changes(),
    summary,
    trainingApproved: false,
    externalPermissionsGranted: false,
    modelWeightsUpdated: false,
  } as const;
}
