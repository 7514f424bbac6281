// Plans the teaching of the maker's own employees: for each five lessons, a source map and an
// assignment. It only computes; everything it proposes waits for the owner's review.

import { NOT_CONFIGURED } from '../../common/feature-organizations.js';
import { fieldsOf, listOf } from '../../common/fields.js';
import { cutText, textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { validateTrainingSubmission } from '../../workforce/ai-directory.js';
import { type LawEntry, selectCanadianLaws } from '../../workforce/ca-law-registry.js';
import {
  countOf,
  createPlanner,
  DIGEST_OF_CONTENT,
  type PackWorkspace,
  type Planner,
} from '../pack-planner.js';
import type { EmployeePlaybook } from './krt-employee-playbooks.js';
import { MAKER_SETTINGS } from './krt-workforce-onboarding/settings.js';
import { managerOf, teaching } from './krt-workforce-onboarding/teaching.js';
import { firstSourcePath, readMakerRoster } from './maker-roster.js';
import { KRT_WORKFORCE_PACK, roleSourceKey } from './pack-ids.js';

export { projectOf } from './maker-roster.js';
export { KRT_ADVANCED_PACK, KRT_CANONICAL_ORG_ID } from './pack-ids.js';
export { KRT_WORKFORCE_PACK, teaching };

const LONGEST_REFERENCE = 1200;
/** Employees never get a longer knowledge text as evidence. */
const LONGEST_SOURCE_MAP = 1200;
const LEGAL_PROFILE = { kind: 'corporation', province: 'BC', incorporation: 'unknown' };

const MODULES = [
  ['role-foundations', 'lesson', 'Job duties, permissions and role boundaries'],
  ['workflows', 'process', 'Role-specific source-to-deliverable work procedure'],
  [
    'organization',
    'document-reference',
    'Company portfolio and verified project source orientation',
  ],
  ['collaboration', 'worked-example', 'VESK delegation, human review and multi-project handoffs'],
  ['assessment', 'evaluation', 'Real-world professional and technical acceptance scenarios'],
] as const;

const REFUSALS = {
  notMaker: 'Company workforce onboarding limited to verified KRT corporation organization',
  wrongSize:
    'Expected KRT roster of 53 including Corra; review changes to workforce before bulk training',
  repeatedName: 'Employee names duplicate; onboarding refused',
  noPlaybook: (name: string) => `No dedicated company playbook for ${name}`,
};

export type KRTWorkforcePlan = Awaited<ReturnType<typeof buildKRTCompanyWorkforcePlan>>;

/** One employee, with all that its records are made from. */
interface Posting {
  readonly employee: MaterializedRecord;
  readonly playbook: EmployeePlaybook;
  readonly project: MaterializedRecord;
  readonly laws: readonly LawEntry[];
  readonly role: string;
  readonly projectTitle: string;
  readonly reference: string;
  readonly organizationId: string;
  readonly now: string;
}

export const sourceRef = (
  project: MaterializedRecord,
  laws: readonly LawEntry[],
  { workforceRegister, softwareRegister } = MAKER_SETTINGS,
): string =>
  cutText(
    [
      `Wovent corporate source: ${workforceRegister || NOT_CONFIGURED}`,
      `KRT software register: ${softwareRegister || NOT_CONFIGURED}`,
      `Project source: ${firstSourcePath(project) || 'Project source location pending verification'}`,
      ...laws.slice(0, 2).map(({ name, url }) => `${name}: ${url}`),
    ].join(' | '),
    LONGEST_REFERENCE,
  );

/**
 * Checks the employee's own plan, if there is one. Employees without one follow a plan from the
 * directory or a custom one, and those are always complete.
 */
function requireCurriculum({ values }: MaterializedRecord): void {
  const planned = listOf(values.trainingPlan).map((entry) => fieldsOf(entry).moduleId);
  if (planned.length > 0 && !MODULES.every(([moduleId]) => planned.includes(moduleId))) {
    throw new Error(`Missing five-stage curriculum for ${textOf(values.name)}`);
  }
}

/** Plans the lessons that the employee lacks, and returns how many there are. */
function planLessons(planner: Planner, posting: Posting): number {
  const { employee, playbook, project, laws } = posting;
  const keyOf = (moduleId: string): string => `${KRT_WORKFORCE_PACK}:${employee.id}:${moduleId}`;
  const missing = MODULES.filter(([id]) => !planner.has('ai-training', 'trainingKey', keyOf(id)));
  for (const [moduleId, kind, title] of missing) {
    planner.add('ai-training', {
      ...validateTrainingSubmission({
        moduleId,
        kind,
        title: `${title} — ${playbook.name}`,
        content: teaching(employee, playbook, project, laws, moduleId),
        sourceRef: posting.reference,
      }),
      employeeId: employee.id,
      employeeName: playbook.name,
      scopeOrganizationId: posting.organizationId,
      sourceSha256: DIGEST_OF_CONTENT,
      sourceQuality: 'local-corporate-index-and-official-law-links',
      sourceVerification: 'project-path-evidence-as-declared; role-methods-under-human-review',
      trainingKey: keyOf(moduleId),
      packVersion: KRT_WORKFORCE_PACK,
      provenance: 'KRT company workforce source-grounded curriculum draft',
      professionallyCertified: false,
      submittedAt: posting.now,
      externalActionsAuthorized: false,
    });
  }
  return missing.length;
}

function planSourceMap(planner: Planner, posting: Posting): void {
  const { employee, playbook, role, projectTitle, reference } = posting;
  const content = [
    `KRT scoped knowledge for ${playbook.name} (${cutText(role, 120)}).`,
    `Primary project: ${cutText(projectTitle, 160)}.`,
    `Required work: ${playbook.mandate}.`,
    `Source-checked delivery: ${playbook.deliverable}.`,
    'Use only verified company documents, the assigned project source and Canadian privacy and permission rules. Reach no other tenant, confidential records or outside providers without specific authorization.',
    `Source reference: ${cutText(reference, 320)}`,
  ].join('\n');
  planner.addOnce('ai-knowledge', 'krtTrainingKnowledgeKey', {
    employeeId: employee.id,
    employeeName: playbook.name,
    scopeOrganizationId: posting.organizationId,
    title: `KRT source map — ${playbook.name} / ${projectTitle}`,
    content: cutText(content, LONGEST_SOURCE_MAP),
    sourceSha256: DIGEST_OF_CONTENT,
    reviewState: 'pending',
    krtTrainingKnowledgeKey: roleSourceKey(employee.id),
    reference,
    sourceType: 'company-source-map',
    dataClassification: 'internal',
    provenance: 'KRT organization role reference for qualified human review',
    createdAt: posting.now,
    externalActionsAuthorized: false,
  });
}

function planAssignment(planner: Planner, posting: Posting): void {
  const { employee, playbook, project, role, projectTitle } = posting;
  const { name, mandate, workflow, deliverable } = playbook;
  planner.addOnce('ai-assignment', 'krtTrainingAssignmentKey', {
    title: `KRT · ${name} · ${projectTitle} role deliverable`,
    description:
      `Project: ${projectTitle}. Role: ${role}. Assigned task: ${mandate}. Method: ${workflow}. Deliverable: ${deliverable}. ` +
      'Acceptance requires attributable current source, a concrete tested-or-proposed distinction, observed outcomes and an owner or human reviewer before any production action. ' +
      "One source-grounded AI reasoning task may run only under this employee's authorized local node grant, with no outside tools, code changes, payments, confidential records, marketing sends or deployment without separate authorization.",
    employeeId: employee.id,
    employeeName: name,
    projectId: project.id,
    portfolioKey: playbook.project,
    krtTrainingAssignmentKey: `${KRT_WORKFORCE_PACK}:delivery:${employee.id}`,
    state: 'awaiting-executor',
    reviewState: 'human-review-required',
    manager: managerOf(project),
    createdAt: posting.now,
    externalActionAuthorized: false,
    professionalCompetenceCertified: false,
    sourceReference: posting.reference,
  });
}

/** Builds the complete plan, or throws an error that names the first problem. */
export async function buildKRTCompanyWorkforcePlan(
  workspace: PackWorkspace,
  settings = MAKER_SETTINGS,
) {
  const roster = readMakerRoster(workspace, settings.maker, REFUSALS);
  const planner = createPlanner(workspace);
  const now = new Date().toISOString();

  const staffSummaries = roster.employees.map((employee) => {
    const playbook = roster.playbookOf(employee);
    requireCurriculum(employee);
    const project = roster.projectOf(playbook);
    const [role, projectTitle] = [textOf(employee.values.role), textOf(project.values.title)];
    const task = `${role} ${playbook.mandate}`;
    const laws = selectCanadianLaws({ organization: LEGAL_PROFILE, task, limit: 3 });
    const posting: Posting = {
      employee,
      playbook,
      project,
      laws,
      role,
      projectTitle,
      reference: sourceRef(project, laws, settings),
      organizationId: workspace.id,
      now,
    };
    const lessons = planLessons(planner, posting);
    planSourceMap(planner, posting);
    planAssignment(planner, posting);
    return { name: playbook.name, role, project: projectTitle, lessons };
  });

  const changes = await planner.changes();
  return {
    schema: 'wovent.krt.company-workforce-pack.v1',
    pack: KRT_WORKFORCE_PACK,
    organizationId: workspace.id,
    employees: staffSummaries.length,
    addedTraining: countOf(changes, 'ai-training'),
    addedKnowledge: countOf(changes, 'ai-knowledge'),
    addedAssignments: countOf(changes, 'ai-assignment'),
    changes,
    staffSummaries,
    trainingApproved: false,
    externalAccessGranted: false,
  } as const;
}
