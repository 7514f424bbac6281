// Finds the passages that answer a question. A stray quote misleads more than an honest "nothing
// matches", so a passage must carry a real share of what was asked, not just one of its words.

import { taughtText } from '../taught-text.js';
import { namesPrice } from './numbers.js';
import { type Piece, quotableParts, quoteOf } from './quotable-parts.js';
import { type Source, subjectOf } from './sources.js';
import { COST, finderOf, neededTerms, stemsOf } from './terms.js';

const MOST_QUOTED = 3;
/** The weight of a word that the answer needn't have, such as "keep" in "Where do we keep the toner?" */
const REPLACEABLE_WEIGHT = 0.3;
/** Of passages with the same words, the one that says less besides comes first. */
const OTHER_WORD_WEIGHT = 0.001;
/** A passage must have this share of the weight of the question's words. */
const LEAST_SHARE = 0.45;
/** No passage has such a share of a question with many words, so this much weight is enough as well. */
const ENOUGH_WORDS = 1.5;
/** A further passage that adds none of the question's words must be about as good as the best. */
export const NEARLY_AS_GOOD = 0.85;

type Text = Pick<Source, 'title' | 'content'>;

export interface Passage<From extends Text = Source> {
  readonly source: From;
  readonly text: string;
  /** What the text is made of */
  readonly pieces: readonly Piece[];
  readonly stems: ReadonlySet<string>;
  readonly titleStems: ReadonlySet<string>;
  /** Whether it stands beside what an older lesson says on the same matter */
  readonly isNewer?: boolean;
}

export interface Scored<From extends Text = Source> {
  readonly passage: Passage<From>;
  readonly score: number;
  /** The asked words that the passage or its title has, without those that an answer needn't have. */
  readonly found: readonly string[];
  /** How many of those others it has. */
  readonly others: number;
}

type Part = Pick<Passage, 'text' | 'pieces' | 'stems'>;

/** All lessons of an organization are compared with each question. */
const knownParts = new Map<string, readonly Part[]>();
const MOST_KNOWN_TEXTS = 2000;

function partsOf(content: string): readonly Part[] {
  const known = knownParts.get(content);
  if (known) return known;
  const parts = quotableParts(taughtText(content)).map(({ own, pieces }) => ({
    text: quoteOf(pieces),
    pieces,
    stems: stemsOf(own),
  }));
  if (knownParts.size >= MOST_KNOWN_TEXTS) knownParts.clear();
  knownParts.set(content, parts);
  return parts;
}

/** Every passage of the sources, with the asked words that it has and what they weigh. */
export function scorePassages<From extends Text>(
  sources: readonly From[],
  asked: readonly string[],
) {
  const find = finderOf(asked);
  const needed = neededTerms(asked);
  const isNeeded = (stem: string): boolean => needed.includes(stem);
  // Any price would answer a question that is about nothing else.
  const asksForPrice = needed.length > 1 && needed.includes(COST);
  const parts = sources.flatMap((source) => {
    const titleStems = stemsOf(subjectOf(source));
    const inTitle = find(titleStems);
    return partsOf(source.content).map((part) => {
      const isPrice = asksForPrice && namesPrice(part.text);
      const stems = isPrice ? new Set([...part.stems, COST]) : part.stems;
      return { passage: { ...part, stems, source, titleStems }, inText: find(stems), inTitle };
    });
  });
  const counts = new Map<string, number>();
  for (const stem of parts.flatMap(({ inText }) => inText)) {
    counts.set(stem, (counts.get(stem) ?? 0) + 1);
  }
  // 1 for a word of one passage or of none, down to a half for one that all of them have.
  const weights = new Map(
    asked.map((stem) => {
      const count = counts.get(stem) ?? 0;
      const rarity = count <= 1 ? 1 : 1 - Math.log(count) / Math.log(parts.length) / 2;
      return [stem, isNeeded(stem) ? rarity : rarity * REPLACEABLE_WEIGHT];
    }),
  );
  const weightOf = (stems: readonly string[]): number =>
    stems.reduce((sum, stem) => sum + (weights.get(stem) ?? 0), 0);
  const scored = parts.map(({ passage, inText, inTitle }): Scored<From> => {
    const all = [...new Set([...inText, ...inTitle])];
    const found = all.filter(isNeeded);
    const score = weightOf(all) - passage.stems.size * OTHER_WORD_WEIGHT;
    return { passage, score, found, others: all.length - found.length };
  });
  return { weightOf, scored, needed };
}

/** The passages that have enough of the question's words, best first. */
export function bestPassages(
  sources: readonly Source[],
  asked: readonly string[],
  most = MOST_QUOTED,
): Passage[] {
  const { weightOf, scored, needed } = scorePassages(sources, asked);
  const leastScore = Math.min(weightOf(needed) * LEAST_SHARE, ENOUGH_WORDS);
  const ranked = scored
    .filter(
      ({ score, found, others }) =>
        found.length > 0 &&
        found.length + others >= Math.min(2, needed.length) &&
        score >= leastScore,
    )
    .sort((left, right) => right.score - left.score);

  const covered = new Set<string>();
  const chosen: Passage[] = [];
  for (const { passage, score, found } of ranked) {
    const addsWords = found.some((stem) => !covered.has(stem));
    const isRepeat = chosen.some(({ text }) => text === passage.text);
    const isNearlyAsGood = score >= (ranked[0]?.score ?? 0) * NEARLY_AS_GOOD;
    if (isRepeat || (!addsWords && !isNearlyAsGood)) continue;
    for (const stem of found) covered.add(stem);
    if (chosen.push(passage) === most) break;
  }
  return chosen;
}
