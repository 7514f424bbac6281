// Finds the passages that answer a question. A stray quote misleads more than an honest "nothing
// matches", so a passage must carry a real share of what was asked, not just one of its words.

import { taughtText } from '../taught-text.js';
import { namesPrice } from './numbers.js';
import { quotableParts } from './quotable-parts.js';
import { type Source, subjectOf } from './sources.js';
import { COST, finderOf, isAmong, neededTerms, stemsOf } from './terms.js';

const MOST_PASSAGES = 3;
/** How many more their sources may add. */
const MOST_OTHERS = 3;
/**
 * The weight of a word that only the title has. The title says what the passage is about, but less
 * than the passage.
 */
const TITLE_WEIGHT = 0.7;
/** The weight of a word that the answer needn't have, such as "keep" in "Where do we keep the toner?" */
const REPLACEABLE_WEIGHT = 0.3;
/** The weight of a word that only other passages of the same source have. */
const CONTEXT_WEIGHT = 0.5;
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

interface Scored<From extends Text = Source> {
  readonly passage: Passage<From>;
  readonly score: number;
  readonly inText: readonly string[];
  /** The asked words that the passage or its title has, without those that an answer needn't have. */
  readonly found: readonly string[];
  /** How many of those others it has. */
  readonly others: number;
}

/** All lessons of an organization are compared with each question. */
const knownParts = new Map<string, readonly Pick<Passage, 'text' | 'stems'>[]>();
const MOST_KNOWN_TEXTS = 2000;

function partsOf(content: string): readonly Pick<Passage, 'text' | 'stems'>[] {
  const known = knownParts.get(content);
  if (known) return known;
  const parts = quotableParts(taughtText(content)).map((text) => ({ text, stems: stemsOf(text) }));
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
    return partsOf(source.content).map(({ text, stems: own }) => {
      const stems = asksForPrice && namesPrice(text) ? new Set([...own, COST]) : own;
      return { passage: { text, stems, source, titleStems }, inText: find(stems), inTitle };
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
    const onlyInTitle = inTitle.filter((stem) => !inText.includes(stem));
    const score = weightOf(inText) + weightOf(onlyInTitle) * TITLE_WEIGHT;
    const all = [...inText, ...onlyInTitle];
    const found = all.filter(isNeeded);
    const others = all.length - found.length;
    return { passage, score, inText, found, others };
  });
  return { weightOf, scored, needed };
}

/**
 * A word that the chosen passages lack and their source has brings its passage along: "On Saturday they
 * may stay out until eleven" stands beside "On school nights the children are home by nine".
 */
function withOthersAsked(chosen: readonly Passage[], scored: readonly Scored[]): Passage[] {
  const all = [...chosen];
  const rest = scored.filter(
    ({ passage }) =>
      !chosen.includes(passage) && chosen.some(({ source }) => source === passage.source),
  );
  while (all.length < chosen.length + MOST_OTHERS) {
    const lacking = ({ passage, inText }: Scored): number =>
      inText.filter(
        (stem) =>
          !all.some(({ source, stems }) => source === passage.source && isAmong(stem, stems)),
      ).length;
    const [best] = rest
      .map((one) => ({ one, adds: lacking(one) }))
      .sort((left, right) => right.adds - left.adds);
    if (!best || best.adds === 0) break;
    all.push(best.one.passage);
  }
  return all;
}

/** Up to three passages that have enough of the question's words, best first. */
function fittingPassages(
  scored: readonly Scored[],
  whole: number,
  asked: readonly string[],
): Passage[] {
  const ranked = scored
    .filter(({ score, found, others }) => {
      if (found.length === 0 || found.length + others < Math.min(2, asked.length)) return false;
      const isAssignment = asked.length > LONGEST_PLAIN_QUESTION;
      return score >= whole * LEAST_SHARE || score >= ENOUGH_WORDS * (isAssignment ? 0.7 : 1);
    })
    .sort((left, right) => right.score - left.score);

  const [best] = ranked;
  const covered = new Set<string>();
  const chosen: Passage[] = [];
  for (const { passage, score, found, others } of ranked) {
    const addsWords = found.some((stem) => !covered.has(stem));
    const isRepeat = chosen.some(({ text }) => text === passage.text);
    // Under the title "Fees", "Late payment costs $5" alone would be the answer to what the fees are. But when
    // the camp starts, "The camp starts in July" says alone.
    const hasAll = found.length === asked.length && others >= (best?.others ?? 0);
    const isNearlyAsGood = score >= (best?.score ?? 0) * NEARLY_AS_GOOD;
    if (isRepeat || (!addsWords && !hasAll && !isNearlyAsGood)) continue;
    for (const stem of found) covered.add(stem);
    if (chosen.push(passage) === MOST_PASSAGES) break;
  }
  return chosen;
}

/** Up to three passages, best first, and then what their sources say on the question's other words. */
export function bestPassages(sources: readonly Source[], asked: readonly string[]): Passage[] {
  const { weightOf, scored, needed } = scorePassages(sources, asked);
  return withOthersAsked(fittingPassages(scored, weightOf(needed), needed), scored);
}

/**
 * The passages that answer a question. Where they lack one of its words that some lesson has, the words around
 * a passage count too: "Almonds and peanuts are fine for her" doesn't name the child that it is about, and
 * "Ines feeds the cat" has more words of "Can Ines eat peanuts?"
 */
export function answeringPassages(sources: readonly Source[], asked: readonly string[]): Passage[] {
  const { weightOf, scored, needed } = scorePassages(sources, asked);
  const whole = weightOf(needed);
  const askedIn = (quoted: readonly Source[]): ReadonlySet<string> => {
    const own = scored.filter(({ passage }) => quoted.includes(passage.source));
    return new Set(own.flatMap(({ inText }) => inText).filter((stem) => needed.includes(stem)));
  };
  const best = fittingPassages(scored, whole, needed);
  const isComplete = askedIn(best.map(({ source }) => source)).size === askedIn(sources).size;
  if (best.length > 0 && isComplete) return withOthersAsked(best, scored);

  const inContext = scored
    .filter(({ inText }) => inText.length > 0)
    .map(({ passage, score, inText, found, others }): Scored => {
      const around = [...askedIn([passage.source])].filter((stem) => !found.includes(stem));
      return {
        passage,
        score: score + weightOf(around) * CONTEXT_WEIGHT,
        inText,
        found: [...found, ...around],
        others,
      };
    });
  return withOthersAsked(fittingPassages(inContext, whole, needed), scored);
}
