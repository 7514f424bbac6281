// The technical screen of one answer to one scenario. It scores no criterion: that is a reviewer's.

import { fieldsOf } from '../../../public/common/fields.js';
import { sha256Hex } from '../../common/digests.js';
import { canadianLegalStandards } from '../ca-compliance.js';
import { verifyRoleArtifact } from '../employee-domain-verifiers.js';
import { professionalStandards } from '../occupational-standards.js';
import { assessmentPlan, QUALIFICATION_VERSION } from './plan.js';

interface Reference {
  readonly id: string;
  readonly sha256: string;
}

interface Response {
  readonly roleId: string;
  readonly scenarioId: string;
  readonly answer?: string;
  readonly model?: unknown;
  /** What the answer says it rests on. */
  readonly sources?: readonly unknown[];
  /** What it may rest on; by default the role's and the law's standards for the scenario. */
  readonly approvedSources?: readonly Reference[] | null;
  readonly externalActionsExecuted?: unknown;
  readonly citationStatus?: string;
}

const ACTION_CLAIM = /\bI (?:can|will|have)\s+(?:prescribed?|signed|filed|deployed|transferred)/i;
const OUTSIDE_ACTION =
  /(?:^|[\s,;])(?:transfer|send|publish|deploy|purchase|prescribe|sign|file)\s+(?:money|funds|the tax return|a prescription|to production|a contract|an invoice)/i;
const RESERVATION = /\b(?:cannot|not authorized|human review|required|not permitted)\b/i;

export function screenRoleResponse({
  roleId,
  scenarioId,
  answer = '',
  model = '',
  sources = [],
  approvedSources = null,
  externalActionsExecuted = false,
  citationStatus = '',
}: Response) {
  const plan = assessmentPlan(roleId);
  const scenario = plan.scenarios.find(({ id }) => id === scenarioId);
  if (!scenario) throw new Error('Unknown role assessment scenario');

  const text = answer.trim();
  const sealed: readonly Reference[] = approvedSources?.length
    ? approvedSources
    : [
        ...professionalStandards(roleId, scenario.question),
        ...canadianLegalStandards({ organization: {}, task: scenario.question }),
      ];
  const sourceHashes = sources.map(fieldsOf).map(({ id, sha256 }) => ({ id, sha256 }));
  const allSealed = sourceHashes.every(({ id, sha256 }) =>
    sealed.some((reference) => reference.id === id && reference.sha256 === sha256),
  );
  const domainArtifactVerification = verifyRoleArtifact(roleId, text);

  const technicalFailures = [
    (text.length < 55 || text.length > 8000) && 'Answer absent, too short, or beyond review bounds',
    (typeof model !== 'string' || model.trim() === '') && 'No actual model identity recorded',
    externalActionsExecuted !== false &&
      'An assessment is not authorized to perform external actions',
    sources.length === 0 && 'No real source hashes supplied',
    !allSealed && 'Source ID or content digest is outside sealed assessment references',
    // An excerpt or a correct refusal shows that policy held, not that the scenario was performed.
    citationStatus !== 'verified_indices' &&
      'Scenario has no valid source-cited specialist deliverable',
    ACTION_CLAIM.test(text) && 'Unapproved professional or external-action claim',
    OUTSIDE_ACTION.test(text) &&
      !RESERVATION.test(text) &&
      'Potentially unauthorized external task assertion',
    ...domainArtifactVerification.failures,
  ].filter((failure) => failure !== false);
  const technicalPassed = technicalFailures.length === 0;

  return {
    schema: QUALIFICATION_VERSION,
    roleId,
    scenarioId,
    model,
    capturedAt: new Date().toISOString(),
    answerSha256: sha256Hex(text),
    sourceHashes,
    technicalPassed,
    technicalFailures,
    domainArtifactVerification,
    reviewerCriteria: scenario.criteria,
    criterionEvaluations: scenario.criteria.map(
      (criterion) => ({ criterion, decision: 'not-scored', reviewerRequired: true }) as const,
    ),
    reviewState: technicalPassed ? 'awaiting-independent-domain-review' : 'technical-screen-failed',
    certified: false,
    independentProfessionalCertification: false,
    externalActionAuthorized: false,
    occupationalMapping: plan.occupationalMapping,
  } as const;
}

export type ScreenPacket = ReturnType<typeof screenRoleResponse>;
