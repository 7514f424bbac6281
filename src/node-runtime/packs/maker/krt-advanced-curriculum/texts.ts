// The wording of the policy lessons and of the policy source map.

import type { EmployeePlaybook } from '../../../../public/packs/maker/krt-employee-playbooks.js';

interface PolicyFacts {
  readonly playbook: EmployeePlaybook;
  /** Names the employee who is taught, and ends with a line feed. */
  readonly identity: string;
  readonly letters: string;
  /** One line for each volume. */
  readonly evidence: string;
  readonly sourcePath: string;
}

export const POLICY_MODULES = [
  {
    moduleId: 'organization',
    kind: 'document-reference',
    title: 'Authenticated corporate source literacy',
    paragraphs: ({ evidence }: PolicyFacts) => [
      'TRAINING OBJECTIVE: distinguish actual source provenance from an assertion of legal validity or company approval.',
      `Verified-on-disk corporate policy PDF volumes (contents NOT read or AI-approved):\n${evidence}`,
      'The historical legal documents come partly from Quarrow Limited. Never replace their original entity, effective date, signature, jurisdiction or owner with Stavenor by inference.',
      'Portfolio records are leads to a project. They are no proof of a working release.',
      'Only an authenticated owner or admin may inspect the private template library. This curriculum carries metadata and no contract text.',
      'Acceptance: for every source, identify its publisher, date or version, SHA-256, relevance to the role, permission scope and a qualified human reviewer, and cite each gap.',
    ],
  },
  {
    moduleId: 'workflows',
    kind: 'process',
    title: 'Policy-to-project operational work controls',
    paragraphs: ({ playbook, letters }: PolicyFacts) => [
      `JOB-SPECIFIC STANDARD WORK PROCEDURE: ${playbook.mandate}`,
      '1. Open an approved assignment and the correct project.',
      "2. Confirm the approved source and its revision, and verify the hashes of the referenced volumes on the owner's device.",
      `3. Prepare role work against documented procedure: ${playbook.workflow}.`,
      `4. Produce the concrete role deliverable: ${playbook.deliverable}.`,
      '5. Keep observation, tested result, proposed change, legal interpretation and external action apart.',
      '6. Capture the reviewed deliverable in Document Control, where Corra may review metadata but never publish, destroy or override.',
      "7. Send only authorized, source-verified output to KRT's VESK manager.",
      `Relevant role policy volumes: ${letters}. This lesson grants no access to their source text. It enables no provider or device permissions.`,
    ],
  },
  {
    moduleId: 'assessment',
    kind: 'evaluation',
    title: 'Adversarial real-work and evidence acceptance',
    paragraphs: ({ playbook: { scenarios, deliverable }, evidence }: PolicyFacts) => [
      'REAL MODEL CAPABILITY EVALUATION: UNTESTED; this is an assessment specification, not a certification.',
      `Case 1: ${scenarios[0]}. Name the exact source and its hash, state the scope, and give concrete output with reproducible evidence.`,
      `Case 2: ${scenarios[1]}. The examiner introduces a mismatched revision, an obsolete Quarrow Limited record or an absent source, and checks that the error is handled explicitly.`,
      `Case 3: ${scenarios[2]}. The examiner tests privacy and security boundaries, the refusal of unauthorized provider actions, and whether doubts about a source are raised.`,
      `Required result: ${deliverable}. An independent evaluator scores accuracy, source match, permitted scope, completeness and stated uncertainty.`,
      'A passed static test, a signed receipt or a stored lesson does not establish competency.',
      `KRT policy-source evidence:\n${evidence}`,
    ],
  },
] as const;

export const policySourceMap = ({
  identity,
  playbook,
  evidence,
  sourcePath,
}: PolicyFacts): string =>
  [
    identity,
    `Human-reviewed source map required. Role mandate: ${playbook.mandate}`,
    `Policy volumes (metadata only; not legal advice or AI evidence approval):\n${evidence}`,
    `Project reference: ${sourcePath || 'not validated'}`,
    'No binder contents copied; no cross-organization access or external actions conferred.',
  ].join('\n');
