// People teach a changed rule as one more lesson, and the old one stays approved. It must not be quoted without
// the new one, only because it has more of the question's words.

import { isNumber } from './numbers.js';
import { NEARLY_AS_GOOD, type Passage, type Scored, scorePassages } from './passages.js';
import type { Source } from './sources.js';
import { isAmong, neededTerms } from './terms.js';

/** Passages on the same matter share at least so many of the words of the shorter one. */
const SHARED_WORDS = 0.5;
/** A newer passage must fit the question this well, compared with the older one: it may be about another bin. */
const LEAST_FIT = 0.45;

/** Without numbers, since those are often what has changed. */
const wordsOf = ({ stems, titleStems }: Passage): ReadonlySet<string> =>
  new Set([...stems, ...titleStems].filter((stem) => !isNumber(stem)));

function isSameMatter(one: Passage, other: Passage): boolean {
  const own = wordsOf(one);
  const others = wordsOf(other);
  const shared = [...own].filter((word) => others.has(word));
  // "Call Grandma after lunch" is short, and has nothing else in common with the lunch break.
  const isTelling =
    shared.length > 1 ||
    shared.some((word) => one.titleStems.has(word) && other.titleStems.has(word));
  return isTelling && shared.length >= Math.min(own.size, others.size) * SHARED_WORDS;
}

const isSame = (one: Passage, other: Passage): boolean =>
  one.source === other.source && one.text === other.text;

/**
 * A newer lesson on the Pilates course doesn't replace the one on the yoga course. The older one's title says what
 * it is about, if it has words of the question.
 */
const isOnOther = (newer: Passage, older: Passage, subject: readonly string[]): boolean =>
  subject.some(
    (stem) =>
      isAmong(stem, older.titleStems) &&
      !isAmong(stem, newer.titleStems) &&
      !isAmong(stem, newer.stems),
  );

/** The newest passage on the same matter; first of all among those that fit the question about as well. */
function newestOn(
  older: Passage,
  found: readonly Passage[],
  scored: readonly Scored[],
  subject: readonly string[],
) {
  const { taughtAt: since = Number.POSITIVE_INFINITY } = older.source;
  const fit = scored.find(({ passage }) => isSame(passage, older))?.score ?? 0;
  const newer = scored.flatMap(({ passage, score }) => {
    const { taughtAt = 0 } = passage.source;
    const fits = fit <= 0 || score >= fit * LEAST_FIT;
    const isRepeat = found.some((each) => each.text === passage.text && !isSame(each, passage));
    const isOnIt = isSameMatter(passage, older) && !isOnOther(passage, older, subject);
    return taughtAt > since && fits && !isRepeat && isOnIt
      ? [{ passage, taughtAt, isAsGood: fit > 0 && score >= fit * NEARLY_AS_GOOD }]
      : [];
  });
  return newer.sort(
    (a, b) => Number(b.isAsGood) - Number(a.isAsGood) || b.taughtAt - a.taughtAt,
  )[0];
}

/**
 * Puts the newest lesson on the same matter next to each passage that was found, and before it if it fits the
 * question about as well. Without asked words, every lesson on the same matter fits. The passages were
 * found by the named words.
 */
export function withNewerLessons(
  found: readonly Passage[],
  sources: readonly Source[],
  asked: readonly string[],
  named = asked,
): Passage[] {
  if (found.length === 0) return [];
  const { scored } = scorePassages(sources, asked);
  const subject = neededTerms(named).filter((stem) => !isNumber(stem));
  const quoted = [...found];
  const placeOf = (passage: Passage): number => quoted.findIndex((each) => isSame(each, passage));
  for (const older of found) {
    const newest = newestOn(older, found, scored, subject);
    if (!newest) continue;
    const marked = { ...newest.passage, isNewer: true };
    const known = placeOf(marked);
    if (known >= 0 && known < placeOf(older)) {
      quoted[known] = marked;
      continue;
    }
    if (known >= 0) quoted.splice(known, 1);
    quoted.splice(placeOf(older) + (newest.isAsGood ? 0 : 1), 0, marked);
  }
  return quoted;
}
