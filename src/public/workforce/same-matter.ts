// Which lessons are about the same matter as another one. They are compared by their words, so a lesson
// that says it in quite other words isn't found: whoever decides needs to see the rest as well.

import { textOf } from '../common/text.js';
import type { MaterializedRecord } from '../log/core.js';
import { LONGEST_LESSON_TEXT } from './read-text.js';

/** They would make two short lessons look alike. */
const COMMON = new Set(
  `a an and are as at be been but by can do for from has have if in is it its may must no not of on or
  our should so than that the their them then there they this to was we were when which who will with
  you your`.split(/\s+/),
);

/** Finds words in any script, also where no blanks stand between them. */
const words = new Intl.Segmenter('en', { granularity: 'word' });

/** Without numbers, since those are often what is corrected. */
function termsOf({ values }: MaterializedRecord): ReadonlySet<string> {
  const text = `${textOf(values.title)}\n${textOf(values.content).slice(0, LONGEST_LESSON_TEXT)}`;
  const terms = new Set<string>();
  for (const { segment, isWordLike } of words.segment(text.toLowerCase())) {
    if (isWordLike && /\p{L}/u.test(segment) && !COMMON.has(segment)) terms.add(segment);
  }
  return terms;
}

/** From this share on, two lessons are taken to be about the same matter. */
export const SAME_MATTER = 0.5;

export interface Likeness<Source> {
  readonly source: Source;
  /** How much of the shorter one's words the other has too, from 0 to 1. Rare words count more. */
  readonly share: number;
}

/** Compares one source with others, and puts the most similar first. */
export function byLikeness<Source extends MaterializedRecord>(
  one: MaterializedRecord,
  others: readonly Source[],
): readonly Likeness<Source>[] {
  const own = termsOf(one);
  const compared = others.map((source) => ({ source, terms: termsOf(source) }));
  const uses = new Map<string, number>();
  for (const { terms } of compared) {
    for (const term of terms) uses.set(term, (uses.get(term) ?? 0) + 1);
  }
  const weigh = (terms: readonly string[]): number =>
    terms.reduce((sum, term) => sum + Math.log(1 + (others.length + 1) / (uses.get(term) ?? 1)), 0);
  const ownWeight = weigh([...own]);
  return compared
    .map(({ source, terms }) => {
      const shared = weigh([...terms].filter((term) => own.has(term)));
      const shorter = Math.min(ownWeight, weigh([...terms]));
      return { source, share: shorter > 0 ? shared / shorter : 0 };
    })
    .sort((a, b) => b.share - a.share);
}
