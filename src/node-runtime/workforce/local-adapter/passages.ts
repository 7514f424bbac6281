// Finds the passages that answer a question. A stray quote misleads more than an honest "nothing
// matches", so a passage must have more than one of its words.

import { taughtText } from '../taught-text.js';
import { namesPrice } from './numbers.js';
import { type Piece, quotableParts, quoteOf } from './quotable-parts.js';
import { type Source, subjectOf } from './sources.js';
import { COST, finderOf, neededTerms, stemsOf } from './terms.js';

const MOST_QUOTED = 3;
/** Of passages with the same words, the one that says less besides comes first. */
const OTHER_WORD_WEIGHT = 0.001;
/** How many of the question's words a passage must have, where there are so many. */
const FEWEST_WORDS = 2;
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
  /** The asked words that the passage or its title has. */
  readonly found: readonly string[];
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

/** Every passage of the sources, with the asked words that it has. */
export function scorePassages<From extends Text>(
  sources: readonly From[],
  asked: readonly string[],
) {
  const find = finderOf(asked);
  const needed = neededTerms(asked);
  const scored = sources.flatMap((source) => {
    const titleStems = stemsOf(subjectOf(source));
    const inTitle = find(titleStems);
    return partsOf(source.content).map((part): Scored<From> => {
      // Any price would answer a question that is about nothing else.
      const isPrice = needed.length > 1 && namesPrice(part.text);
      const stems = isPrice ? new Set([...part.stems, COST]) : part.stems;
      const found = [...new Set([...find(stems), ...inTitle])];
      const passage = { ...part, stems, source, titleStems };
      return { passage, score: found.length - stems.size * OTHER_WORD_WEIGHT, found };
    });
  });
  return { scored, needed };
}

/** The passages that have enough of the question's words, best first. */
export function bestPassages(
  sources: readonly Source[],
  asked: readonly string[],
  most = MOST_QUOTED,
): Passage[] {
  const { scored, needed } = scorePassages(sources, asked);
  const isNeeded = (stem: string): boolean => needed.includes(stem);
  const fewest = Math.min(FEWEST_WORDS, needed.length);
  const ranked = scored
    .filter(({ found }) => found.length >= fewest && found.some(isNeeded))
    .sort((left, right) => right.score - left.score);

  const covered = new Set<string>();
  const chosen: Passage[] = [];
  for (const { passage, score, found } of ranked) {
    const addsWords = found.some((stem) => isNeeded(stem) && !covered.has(stem));
    const isRepeat = chosen.some(({ text }) => text === passage.text);
    const isNearlyAsGood = score >= (ranked[0]?.score ?? 0) * NEARLY_AS_GOOD;
    if (isRepeat || (!addsWords && !isNearlyAsGood)) continue;
    for (const stem of found) covered.add(stem);
    if (chosen.push(passage) === most) break;
  }
  return chosen;
}
