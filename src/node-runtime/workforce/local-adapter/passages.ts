// Finds the passages that answer a question. A stray quote misleads more than an honest "nothing
// matches", so a passage must carry a real share of what was asked, not just one of its words.

import { quotableParts } from './quotable-parts.js';
import { type Source, subjectOf } from './sources.js';
import { stemsOf } from './terms.js';

const MOST_PASSAGES = 3;
/**
 * The weight of a word that only the title has. The title says what the passage is about, but less
 * than the passage.
 */
const TITLE_WEIGHT = 0.7;
/** A passage must have this share of the weight of the question's words. */
const LEAST_SHARE = 0.45;
/**
 * No passage has such a share of a long assignment's words, so this much weight is enough as well.
 */
const ENOUGH_WORDS = 1.9;
/** A question of more words than this is an assignment with several subjects. */
const LONGEST_PLAIN_QUESTION = 6;
/** A further passage that adds none of the question's words must be about as good as the best. */
const NEARLY_AS_GOOD = 0.85;

type Text = Pick<Source, 'title' | 'content'>;

export interface Passage<From extends Text = Source> {
  readonly source: From;
  readonly text: string;
  readonly stems: ReadonlySet<string>;
  readonly titleStems: ReadonlySet<string>;
}

function passagesOf<From extends Text>(source: From): Passage<From>[] {
  const titleStems = stemsOf(subjectOf(source));
  return quotableParts(source.content).map((text) => ({
    source,
    text,
    stems: stemsOf(text),
    titleStems,
  }));
}

/** Every passage of the sources, with the asked words that it has and what they weigh. */
export function scorePassages<From extends Text>(
  sources: readonly From[],
  asked: readonly string[],
) {
  const passages = sources.flatMap(passagesOf);
  // 1 for a word of one passage or of none, down to a half for one that all of them have.
  const rarity = (stem: string): number => {
    const count = passages.filter(({ stems }) => stems.has(stem)).length;
    return count <= 1 ? 1 : 1 - Math.log(count) / Math.log(passages.length) / 2;
  };
  const weights = asked.map((stem) => ({ stem, weight: rarity(stem) }));
  const whole = weights.reduce((sum, { weight }) => sum + weight, 0);
  const scored = passages.map((passage) => {
    const { stems, titleStems } = passage;
    const found = weights.filter(({ stem }) => stems.has(stem) || titleStems.has(stem));
    const score = found.reduce(
      (sum, { stem, weight }) => sum + weight * (stems.has(stem) ? 1 : TITLE_WEIGHT),
      0,
    );
    return { passage, score, found: found.map(({ stem }) => stem) };
  });
  return { whole, scored };
}

/** Up to three passages, best first. */
export function bestPassages(sources: readonly Source[], asked: readonly string[]): Passage[] {
  const { whole, scored } = scorePassages(sources, asked);
  const ranked = scored
    .filter(({ score, found }) => {
      if (found.length === 0 || found.length < Math.min(2, asked.length)) return false;
      const isAssignment = asked.length > LONGEST_PLAIN_QUESTION;
      return score >= whole * LEAST_SHARE || score >= ENOUGH_WORDS * (isAssignment ? 0.7 : 1);
    })
    .sort((left, right) => right.score - left.score);

  const best = ranked[0]?.score ?? 0;
  const covered = new Set<string>();
  const chosen: Passage[] = [];
  for (const { passage, score, found } of ranked) {
    const addsWords = found.some((stem) => !covered.has(stem));
    const isRepeat = chosen.some(({ text }) => text === passage.text);
    if (isRepeat || (!addsWords && score < best * NEARLY_AS_GOOD)) continue;
    for (const stem of found) covered.add(stem);
    if (chosen.push(passage) === MOST_PASSAGES) break;
  }
  return chosen;
}
