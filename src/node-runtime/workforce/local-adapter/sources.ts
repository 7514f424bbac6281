// What the adapter reads from a request, and what either way of answering hands back.

import { is } from '../../../public/common/shapes.js';
import { sha256Hex } from '../../common/digests.js';
import { LONGEST_ANSWER, type ReasoningRequest, type StandardItem } from '../reasoning.js';
import { AdapterFailure } from './failure.js';

/** The manager's answers are spoken, and narration takes no more than this. */
const LONGEST_SPOKEN_ANSWER = 1400;

export type Source = StandardItem;

export interface Draft {
  readonly answer: string;
  /** The name of what answered. */
  readonly model: string;
  readonly cited: readonly Source[];
  readonly citationStatus: string;
}

const row = { id: is.text({ min: 1 }), title: is.text(), content: is.text() };
const standards = is.list(is.object({ ...row, sha256: is.digest }));
const isRequest = is.object({
  organizationId: is.text({ min: 1 }),
  employeeId: is.text({ min: 1 }),
  question: is.text(),
  roleInstructions: is.optional(is.text()),
  evidence: is.list(is.object({ ...row, organizationId: is.text(), approved: is.oneOf(true) })),
  roleStandards: standards,
  legalStandards: standards,
});

/** Refuses a request with evidence that is unapproved or another organization's. */
export function readRequest(input: string): ReasoningRequest {
  let request: unknown;
  try {
    request = JSON.parse(input);
  } catch (error) {
    throw new AdapterFailure('ValueError', error);
  }
  if (!isRequest(request)) throw new AdapterFailure('ValueError');
  const { organizationId, evidence } = request;
  if (evidence.some((item) => item.organizationId !== organizationId)) {
    throw new AdapterFailure('ValueError');
  }
  return request as ReasoningRequest;
}

/** The organization's own evidence, best first, and then the role's standards. */
export const taughtSources = ({ evidence, roleStandards }: ReasoningRequest): Source[] => [
  ...evidence.map(({ id, title, content }) => ({ id, title, content, sha256: sha256Hex(content) })),
  ...roleStandards,
];

export const isSpoken = ({ kind }: ReasoningRequest): boolean => kind === 'workforce_manager';

export const longestAnswerTo = (request: ReasoningRequest): number =>
  isSpoken(request) ? LONGEST_SPOKEN_ANSWER : LONGEST_ANSWER;

export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();
