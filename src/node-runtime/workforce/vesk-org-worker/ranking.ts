// Which of an employee's approved sources go with a question. They are compared as the local adapter
// compares them, or it would never get to see the source that it would have quoted.

import { readOrder } from '../local-adapter/order.js';
import { scorePassages } from '../local-adapter/passages.js';
import { askedTerms, stemsOf } from '../local-adapter/terms.js';
import type { EvidenceItem } from '../reasoning.js';

/**
 * The weight of words such as "policy" or "rule". They say little about a question, but "What is
 * the policy?" has no others.
 */
const TIE_BREAK = 0.01;

/** The rows with the passages that fit the question best; equal ones keep their order. */
export function rankApprovedEmployeeEvidence(
  rows: readonly EvidenceItem[],
  question: string,
  max = 4,
): EvidenceItem[] {
  // "Check the notice" doesn't say what the notice is about.
  const { task, material } = readOrder({ question });
  const about = `${task}\n${material}`;
  const asked = askedTerms(about);
  const others = [...stemsOf(about)].filter((stem) => !asked.has(stem));
  const scores = new Map<EvidenceItem, number>();
  for (const { passage, score } of scorePassages(rows, [...asked.keys()]).scored) {
    const { source, stems, titleStems } = passage;
    const shared = others.filter((stem) => stems.has(stem) || titleStems.has(stem)).length;
    scores.set(source, Math.max(score + shared * TIE_BREAK, scores.get(source) ?? 0));
  }
  const scoreOf = (row: EvidenceItem): number => scores.get(row) ?? 0;
  return rows.toSorted((a, b) => scoreOf(b) - scoreOf(a)).slice(0, max);
}
