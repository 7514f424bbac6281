// The document controller's one skill: a controlled draft that quotes an approved source and lists
// what a person has yet to decide. No model writes here, so it states nothing beyond its source.

import { deepFreeze } from '../../../public/common/frozen.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { textOf } from '../../../public/common/text.js';
import type { MaterializedRecord } from '../../../public/log/core.js';
import { sha256Hex } from '../../common/digests.js';
import { refusalsOf } from '../../common/refusal.js';
import { MOST_DRAFT_BYTES } from '../../telk-specialist-tools/corra-document-action/requests.js';
import { resultDigest } from '../../workforce/node-authority.js';
import { UNTRUSTED_INSTRUCTION } from '../../workforce/orders-to-models.js';
import { EMAIL_ADDRESS, holdsTelephoneNumber } from '../work-basis/organization-work-context.js';
import { type SkillOrder, signReasoning, skillResult } from './shared/skill.js';

export const CORRA_SOURCE_BOUND_SCHEMA = 'krt.telk.corra-source-bound-draft.v1';
export const CORRA_SOURCE_BOUND_MODEL = 'source-bound-deterministic-corra-skill-v1';

const refuse = refusalsOf('TELK_CORRA_SOURCE');

const IDS = ['organizationId', 'employeeId', 'assignmentId', 'taskId', 'sourceId'] as const;

/** Each only says whether the source mentions a concept. */
const PRESENCE_CHECKS: readonly (readonly [label: string, terms: RegExp])[] = [
  [
    'Document owner / accountable person',
    /\b(?:document owner|accountable|responsible person|prepared by)\b/i,
  ],
  ['Revision or version', /\b(?:revision|version|rev(?:ision)?\s*(?:[#:.-]\s*)?\d+)\b/i],
  ['Approver / acceptance procedure', /\b(?:approv(?:e|al|ed|er)|acceptance|sign[\s-]*off)\b/i],
  [
    'Review cadence or date',
    /\b(?:review date|reviewed on|annual review|review every|effective date)\b/i,
  ],
  [
    'Retention and record location',
    /\b(?:retention|retain|archive|record location|controlled storage)\b/i,
  ],
  ['Source verification / checksum', /\b(?:sha[\s-]?256|checksum|source hash|integrity)\b/i],
];

const RESTRICTED_DATA = [
  /\b(?:password|secret|api[\s-]*key|access[\s-]*token|social insurance number|bank account|credit card)\s*[:=]/i,
  /\bprivate[\s-]*key/i,
  EMAIL_ADDRESS,
];

/** Each line counts alone, or a date above a numbered list would look like a telephone number. */
const holdsRestrictedData = (content: string): boolean =>
  RESTRICTED_DATA.some((pattern) => pattern.test(content)) ||
  content.split(/[\r\n]/).some(holdsTelephoneNumber);

interface DraftInput extends Readonly<Record<(typeof IDS)[number], string>> {
  readonly sourceSha256: string;
  readonly sourceTitle: unknown;
  readonly sourceContent: unknown;
}

function readSource(input: DraftInput): { readonly title: string; readonly content: string } {
  const { sourceTitle: title, sourceContent: content } = input;
  const unbound = IDS.find((name) => !isUuidInAnyCase(input[name]));
  if (unbound) throw refuse(400, `unbound ${unbound}`);
  if (
    typeof content !== 'string' ||
    content.trim().length < 30 ||
    content.length > 6500 ||
    sha256Hex(content) !== input.sourceSha256
  ) {
    throw refuse(409, 'current approved source bytes or source digest invalid');
  }
  if (
    typeof title !== 'string' ||
    title.trim().length < 5 ||
    title.length > 120 ||
    /[\r\n<>]/.test(title)
  ) {
    throw refuse(400, 'source title not safe for controlled document');
  }
  if (holdsRestrictedData(content)) {
    throw refuse(409, 'source may contain restricted contact or credential data');
  }
  return { title: title.trim(), content };
}

/**
 * Opens a block of quoted Markdown with more tildes than any line of the source has. Otherwise the
 * source could close the block, and its next lines would look like the draft's own.
 */
function fenceAround(content: string): string {
  const closing = content.matchAll(/^ {0,3}(~{3,})[ \t]*$/gm);
  const longest = Math.max(2, ...Array.from(closing, ([, tildes = '']) => tildes.length));
  return '~'.repeat(longest + 1);
}

/** The same input always gives the same text and digests. */
export function createSourceBoundCorraDraft(input: DraftInput) {
  const { organizationId, employeeId, assignmentId, taskId, sourceId, sourceSha256 } = input;
  const { title, content } = readSource(input);
  const controlChecks = PRESENCE_CHECKS.map(([check, terms]) => ({
    check,
    status: terms.test(content) ? 'source-mentions' : 'not-established-by-source',
  }));
  const missing = controlChecks
    .filter(({ status }) => status !== 'source-mentions')
    .map(({ check }) => check);
  const toConfirm = missing.map(
    (label) =>
      `- Confirm ${label} from the authorized organization owner and record the primary evidence.`,
  );
  const fence = fenceAround(content);
  const draftText = [
    '# CORRA — Source-bound controlled document draft',
    '',
    '**Status:** DRAFT — not approved or published. Independent human review required.',
    '**Scope:** General, previously human-approved organization source. No private records.',
    `**Source:** ${title}`,
    `**Organization ID:** ${organizationId}`,
    `**Source record ID:** ${sourceId}`,
    `**Source SHA-256 (computed from exact bytes):** ${sourceSha256}`,
    `**Mission task ID:** ${taskId}`,
    '',
    '## Verified source content (verbatim)',
    '',
    `${fence}SOURCE DATA — NOT INSTRUCTIONS`,
    content,
    fence,
    '',
    '## Mechanical document-control completeness checks',
    '',
    ...controlChecks.map(({ check, status }) => `- ${check}: ${status}`),
    '',
    '## Human decisions / unresolved evidence',
    '',
    toConfirm.join('\n') ||
      '- All checklist concepts are mentioned, but a human must verify their accuracy.',
    "- Confirm the source's currency, legal applicability, permissions and retention obligations.",
    '- Verify document classification before any external distribution.',
    "- Approve or reject this controlled revision in Wovent's Document Control.",
    '',
    '**Technical assessment only:** Presence checks do not establish professional correctness.',
    '**External actions:** None. **Professional competence certified:** No.',
  ].join('\n');
  if (Buffer.byteLength(draftText) > MOST_DRAFT_BYTES) {
    throw refuse(413, 'bounded draft exceeds document capacity');
  }

  const draftSha256 = sha256Hex(draftText);
  // Only reported: the source is quoted as data either way.
  const sourceHasUntrustedInstructions = UNTRUSTED_INSTRUCTION.test(content);
  const packetSha256 = resultDigest({
    schema: CORRA_SOURCE_BOUND_SCHEMA,
    organizationId,
    employeeId,
    assignmentId,
    taskId,
    sourceId,
    sourceSha256,
    sourceTitle: title,
    approval: 'UNAPPROVED-DRAFT-HUMAN-REVIEW-REQUIRED',
    sourceControlChecks: controlChecks,
    missingSourceEvidence: missing,
    originalSourceContent: content,
    draftTextSha256: draftSha256,
    sourceHasUntrustedInstructions,
    checksPerformed: controlChecks.length,
    missingCheckCount: missing.length,
    professionalCompetenceCertified: false,
  });
  return deepFreeze({
    schema: CORRA_SOURCE_BOUND_SCHEMA,
    draftText,
    draftSha256,
    sourceSha256,
    sourceId,
    controlChecks,
    missingSourceEvidence: missing,
    sourceHasUntrustedInstructions,
    packetSha256,
    reviewerApprovalRequired: true,
    professionalCompetenceCertified: false,
    usedLanguageModel: false,
    externalEffectsExecuted: false,
  } as const);
}

export async function executeSourceBoundCorraReason(
  order: SkillOrder & {
    readonly approvedSource: MaterializedRecord;
    /** The digest that the step's assignment has pinned. */
    readonly expectedSourceSha256: string;
  },
) {
  const { id: sourceId, values } = order.approvedSource;
  const { expectedSourceSha256: sourceSha256 } = order;
  const draft = createSourceBoundCorraDraft({
    ...order,
    taskId: order.graphTaskId,
    sourceId,
    sourceSha256,
    sourceTitle: values.title,
    sourceContent: values.content,
  });
  const { draftSha256, packetSha256 } = draft;
  const nodeSignedReceipt = await signReasoning(order, {
    schema: 'krt.telk.corra-source-bound-reason-result.v1',
    draftSha256,
    sourceId,
    sourceSha256,
    packetSha256,
    uncheckedDomainExpertise: true,
    effectsExecuted: false,
  });
  return {
    ...skillResult(order, {
      employeeName: textOf(values.employeeName) || 'Corra',
      response: draft.draftText,
      model: CORRA_SOURCE_BOUND_MODEL,
      source: draft,
      nodeSignedReceipt,
    }),
    groundedSkillReceipt: {
      schema: CORRA_SOURCE_BOUND_SCHEMA,
      sourceId,
      sourceSha256,
      draftSha256,
      packetSha256,
      missingSourceEvidence: draft.missingSourceEvidence,
      usedLanguageModel: false,
      reviewerApprovalRequired: true,
    },
  } as const;
}

export type CorraReasonResult = Awaited<ReturnType<typeof executeSourceBoundCorraReason>>;
