// A signed checklist of what a shared record still lacks. It asks no model and changes nothing.

import { deepFreeze } from '../../../public/common/frozen.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { cutText, textOf } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { refusalsOf } from '../../common/refusal.js';
import { LONGEST_ANSWER } from '../../workforce/reasoning.js';
import { isSourceType, type VerifiedWorkContext } from '../work-basis/organization-work-context.js';
import { snapshotFields } from '../work-basis/snapshot.js';
import type { PinnedOrder } from './shared/present-rights.js';
import { signReasoning, skillResult } from './shared/skill.js';
import { CHECKLISTS, subjectOf } from './verified-work-coach/checklists.js';

export const VESK_VERIFIED_WORK_COACH_SCHEMA = 'krt.telk.verified-work-coach.v1';

const refuse = refusalsOf('TELK_VERIFIED_COACH');
const unverified = () => refuse(403, 'exact currently verified organization source required');

export const supportsVESKWorkCoaching = (pair: {
  readonly sourceType: unknown;
  readonly employeeTemplateId: unknown;
}): boolean =>
  isSourceType(pair.sourceType) &&
  CHECKLISTS[pair.sourceType].roles.some((role) => role === pair.employeeTemplateId);

export function generateVESKWorkCoaching(input: {
  readonly sourceContext: VerifiedWorkContext;
  readonly employeeTemplateId: unknown;
  readonly organizationId: string;
  readonly employeeId: string;
  readonly assignmentId: string;
  readonly taskId: string;
  /** Whether the record is a sheet that shows an error, of which its snapshot has only some cells. */
  readonly showsError: boolean;
}) {
  const { sourceContext, employeeTemplateId, organizationId, employeeId, assignmentId, taskId } =
    input;
  const { sourceId, sourceType, sourceSha256 } = sourceContext;
  if (
    ![organizationId, employeeId, assignmentId, taskId].every(isUuidInAnyCase) ||
    sourceContext.organizationId !== organizationId
  ) {
    throw unverified();
  }
  const fields = snapshotFields(sourceContext, {
    digest: unverified,
    json: () => refuse(403, 'source snapshot not valid JSON'),
    identity: () => refuse(403, 'verified source payload identity mismatched'),
  });
  if (!supportsVESKWorkCoaching({ sourceType, employeeTemplateId })) {
    throw refuse(403, 'employee has no approved specialist profile for this source type');
  }

  const subject = subjectOf(fields, input.showsError);
  const checks = CHECKLISTS[sourceType].checks.map(([check, passes, recommendation]) => {
    const passed = passes(subject);
    return { check, passed, recommendation: passed ? null : recommendation };
  });
  const missing = checks.flatMap(({ recommendation }) => recommendation ?? []);
  const nextSteps =
    missing.length > 0
      ? missing
      : ['Cross-check every source entry and accept/reject these findings.'];
  const title = textOf(fields.title).replace(/[\r\n\t]+/g, ' ');
  const response = [
    'VESK COORDINATED WORK REVIEW — INTERNAL, SOURCE-VERIFIED',
    `Organization: ${organizationId}`,
    `Source: ${sourceType} / ${sourceId}`,
    `Working title: ${cutText(title.trim(), 100)}`,
    `Source SHA-256: ${sourceSha256}`,
    `Assigned specialist role: ${textOf(employeeTemplateId)}`,
    "This review uses the member's authenticated, general shared source.",
    'It is a bounded completeness review, NOT a professional opinion or final approval.',
    '',
    'Checklist:',
    ...checks.map(
      ({ check, passed }) => `${passed ? '[source evidence present]' : '[needs review]'} ${check}`,
    ),
    '',
    'Recommended next steps for the human:',
    ...nextSteps.map((step) => `- ${step}`),
    '',
    'Human review remains required. No meeting, sheet, document or person was changed.',
    'No external actions executed; professional competence NOT certified.',
  ].join('\n');
  if (response.length > LONGEST_ANSWER) {
    throw refuse(403, 'bounded VESK work review exceeds encrypted worklog size');
  }
  return deepFreeze({
    schema: VESK_VERIFIED_WORK_COACH_SCHEMA,
    organizationId,
    sourceId,
    sourceType,
    sourceSha256,
    employeeId,
    assignmentId,
    taskId,
    response,
    outputSha256: sha256Hex(response),
    checks,
    missingCount: missing.length,
    usedLanguageModel: false,
    reviewerDecisionRequired: true,
    externalActionsExecuted: false,
    professionalCompetenceCertified: false,
  } as const);
}

export async function executeVESKWorkCoaching(
  order: PinnedOrder & { readonly employeeTemplateId: unknown; readonly showsError: boolean },
) {
  const packet = generateVESKWorkCoaching({ ...order, taskId: order.graphTaskId });
  const { schema, sourceId, sourceType, sourceSha256, outputSha256, checks, missingCount } = packet;
  const nodeSignedReceipt = await signReasoning(order, {
    schema,
    sourceSha256,
    outputSha256,
    checked: checks.length,
    missing: missingCount,
    externalEffectsExecuted: false,
  });
  return {
    ...skillResult(order, {
      employeeName: textOf(order.employeeTemplateId),
      response: packet.response,
      model: 'source-bound-deterministic-organization-review-v1',
      source: packet,
      nodeSignedReceipt,
    }),
    verifiedWorkCoachReceipt: {
      schema,
      sourceId,
      sourceType,
      sourceSha256,
      outputSha256,
      checks: checks.length,
      missingCount,
      usedLanguageModel: false,
      reviewerDecisionRequired: true,
    },
  } as const;
}
