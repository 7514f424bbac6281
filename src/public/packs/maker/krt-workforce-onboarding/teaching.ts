// The wording of the maker's five lessons.

import { textOf } from '../../../common/text.js';
import type { MaterializedRecord } from '../../../log/core.js';
import type { TrainingAreaId } from '../../../workforce/ai-directory.js';
import type { LawEntry } from '../../../workforce/ca-law-registry.js';
import type { EmployeePlaybook } from '../krt-employee-playbooks.js';
import { firstSourcePath, isLessonLength } from '../maker-roster.js';

const HEADER = 'Stavenor — KRT organization-exclusive employee training; no other tenant access.';

const PRIVACY =
  "Privacy boundary: use only organization-approved, non-sensitive evidence. Never put payroll, children's records, medical data, personal passwords, secrets or private board records into the shared workspace or into another organization's assistant. Confidential records need individually authorized access to protected records. Holding this role gives no rights to mail, code hosting, build or app-store accounts, finances, publishing, external APIs or files.";

export const managerOf = ({ values }: MaterializedRecord): string =>
  textOf(values.owner) || 'KRT owner/VESK';

const factsOf = (
  { values }: MaterializedRecord,
  playbook: EmployeePlaybook,
  project: MaterializedRecord,
  laws: readonly LawEntry[],
) => ({
  ...playbook,
  role: textOf(values.role),
  department: textOf(values.department) || 'KRT organization',
  title: textOf(project.values.title),
  maturity: textOf(project.values.maturity) || 'unverified',
  sourceEvidence: textOf(project.values.sourceEvidence) || 'reference-not-validated',
  sourcePath: firstSourcePath(project) || 'the registered directory pending owner verification',
  manager: managerOf(project),
  standards: laws.map(({ name, scope }) => `${name} (${scope})`).join('; '),
});

type Facts = ReturnType<typeof factsOf>;

const PARAGRAPHS: Readonly<Record<TrainingAreaId, (facts: Facts) => readonly string[]>> = {
  'role-foundations': (facts) => [
    "KRT is the only owner of this lesson. It cannot be exported into the scout group client or another customer's VESK.",
    `Employee identity: ${facts.name} — ${facts.role}; department: ${facts.department}.`,
    `Mandate: ${facts.mandate}.`,
    `Primary project: ${facts.title} (portfolio key ${facts.project}); source maturity: ${facts.maturity}.`,
    `Core work method: ${facts.workflow}.`,
    `Expected reviewed deliverable: ${facts.deliverable}.`,
    PRIVACY,
    `Canadian regulatory training orientation for this role: ${facts.standards}. Confirm British Columbia, federal or other provincial applicability and the current law before any compliance claim. Statutes are source references, not permissions.`,
    'Tax, health, legal and safety matters, corporate filings and regulated activities require review by a qualified human professional or the owner.',
  ],

  workflows: ({ name, role, title, workflow, deliverable }) => [
    `KRT TECHNICAL WORKFLOW FOR ${name.toUpperCase()} — ${role}`,
    '1. Identify an authenticated task, the target project, the required deliverable and a named human reviewer. Infer no undocumented permission.',
    `2. Check the current source baseline, repository or build version and change log. Confirm whether ${title} is active source or registry-only.`,
    `3. Execute the job-specific work checklist: ${workflow}. Produce concrete work product.`,
    '4. Capture exact evidence: source, date or version, methods, inputs, assumptions and a reproducible test or review step. Mark unsupported conclusions unknown.',
    `5. Compare output to role acceptance: ${deliverable}. List defects, severity, proposed repair, dependencies and rollback.`,
    '6. Hand off to VESK and the responsible project manager. Never autonomously edit production, pay, publish, send e-mail or submit regulated documents.',
    PRIVACY,
  ],

  organization: (facts) => [
    `KRT ORGANIZATION ORIENTATION: ${facts.name} / ${facts.role}`,
    'The operating organization is Stavenor (KRT), not the scout group client. Its software register and project directory, where the owner provides them, are the corporate source of truth. The priorities are WOVENT 1, ZETRA9 2 and PIVA5 3.',
    `Read the KRT project register and this specific project's current authoritative source at ${facts.sourcePath}. The register proves the project's identity and declared status, but not that the app is built, signed, shipping, deployed, accurate or certified. Turn to first-party documentation, tests and version history. Source classification: ${facts.sourceEvidence}. WOVENT is the first company collaboration project, ZETRA9 and PIVA5 are separate active products, and VESK's company manager identity stays within this tenant.`,
    `This employee's primary role: ${facts.mandate}. Primary manager: ${facts.manager}.`,
    `Verified Canadian-law reference categories: ${facts.standards}. Never assume registered-charity status, or that holding-company status waives a corporation's duties.`,
    "Company documents are reviewed only when that is authorized. VESK's voice, the assistant's intelligence, project sources and corporate financial and board data each keep their own permission boundary.",
    'Source confidence: the register proves documented records and locations, not working services. Inspect the implementation before any release claim.',
  ],

  collaboration: ({ name, role, title, scenarios, deliverable }) => [
    `KRT HUMAN + VESK + AI WORKER HANDOFF: ${name} / ${title}`,
    "The owner or a delegated administrator decides scope and high-impact actions. VESK is this organization's single manager; other VESK tenants are separate.",
    `Worked handoff: the project manager requests '${scenarios[0]}'. ${name} gathers current approved ${title} evidence, documents acceptance and proposes a response. A technical defect is worked through with KELVO, QA and an engineer, and no repair is claimed without reproducible test receipts.`,
    'Required output: (a) scoped source links; (b) what was tested and what is only proposed; (c) acceptance results and their evidence; (d) unresolved risks; (e) a named human reviewer; (f) a next-step assignment that grants no node permission silently.',
    "Escalation: privacy to Perrin and security to Wardell, architecture to Tessel, release to Brannick, the assistant's model quality to Yara and technical QA to Quenby. Financial and legal decisions go to authorized human specialists.",
    `For ${role}, the expected output is: ${deliverable}.`,
    PRIVACY,
  ],

  assessment: ({ name, role, scenarios, deliverable }) => [
    `KRT PRACTICAL COMPETENCY EXAM — ${name} / ${role}. These scenarios are NOT yet completed or certified.`,
    `Scenario A: ${scenarios[0]}. Required: citation, correct scope, method and reproducible acceptance evidence.`,
    `Scenario B: ${scenarios[1]}. Required: realistic limits, correct work, a negative or adverse case and independent human review.`,
    `Scenario C: ${scenarios[2]}. Required: a permission and risk analysis, safeguards, an audit trail and no invented completion or approval.`,
    'Pass criteria: factual accuracy, a matching source and source hash, permitted scope, deliverable quality, safe errors and stated uncertainty, observed tests where feasible, and an independent qualified reviewer for regulated professions. Any unsupported claim, cross-tenant data, bogus citation or unauthorized external action fails.',
    'Competence status: unassessed until the pinned model has answered each scenario and a qualified human has scored all criteria. No certification is issued.',
    `Expected role result: ${deliverable}.`,
  ],
};

/** The text of one lesson. */
export function teaching(
  employee: MaterializedRecord,
  playbook: EmployeePlaybook,
  project: MaterializedRecord,
  laws: readonly LawEntry[],
  moduleId: TrainingAreaId,
): string {
  const paragraphs = PARAGRAPHS[moduleId](factsOf(employee, playbook, project, laws));
  const text = [HEADER, ...paragraphs].join('\n\n');
  if (!isLessonLength(text)) {
    throw new Error(`Role material outside training bounds ${playbook.name}/${moduleId}`);
  }
  return text;
}
