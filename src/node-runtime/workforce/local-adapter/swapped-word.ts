// Finds an answer that repeats a source's sentence with another thing in it. Asked for the French exam, a
// small model says "The French exam takes place in June", from "The Italian exam takes place in June".

import { withPlainNumbers } from './numbers.js';
import { quotableParts } from './quotable-parts.js';
import type { Source } from './sources.js';
import { askedTerms, isAmong, PLAIN_WORDS, stemsOf, wordsOf } from './terms.js';

/** A text's words in their order. Those that say nothing about a subject are empty. */
const sequenceOf = (text: string): string[] =>
  wordsOf(withPlainNumbers(text)).map((word) => {
    const [stem = ''] = stemsOf(word);
    return stem;
  });

/** Stands before the first word with a meaning. */
const START = '^';

interface Place {
  readonly before: string;
  readonly word: string;
  readonly after: string;
}

function placesOf(sequence: readonly string[]): Place[] {
  const first = sequence.findIndex(Boolean);
  return sequence
    .map((word, at) => ({
      before: at === first ? START : (sequence[at - 1] ?? ''),
      word,
      after: sequence[at + 1] ?? '',
    }))
    .filter(({ word }) => word !== '');
}

const isBetweenSame = (one: Place, other: Place): boolean =>
  one.before === other.before &&
  one.after === other.after &&
  (one.before !== '' || one.after !== '');

/**
 * Whether a statement has a word of the question where the source has one of its own. Only the sentences
 * from which most of the statement can stem count, since a list says the same of several things.
 */
export function swapsWord(statement: string, question: string, { content }: Source): boolean {
  const said = sequenceOf(statement);
  const asked = new Set(sequenceOf(question));
  const known = stemsOf(`${statement}\n${question}`);
  const subjects = askedTerms(question);
  const taken = placesOf(said).filter(({ word }) => subjects.has(word) && !PLAIN_WORDS.has(word));
  const terms = new Set(said.filter(Boolean));
  const sentences = quotableParts(content).map((text) => {
    const sequence = sequenceOf(text);
    const stems = new Set(sequence);
    const shared = [...terms].filter((term) => stems.has(term));
    // What the question doesn't say can only come from the source.
    const weight = shared.reduce((sum, term) => sum + (asked.has(term) ? 1 : 3), 0);
    return { places: placesOf(sequence), stems, weight };
  });
  const most = Math.max(...sentences.map(({ weight }) => weight));
  return sentences
    .filter(({ weight }) => weight === most)
    .every(({ places, stems }) => {
      const own = places.filter(({ word }) => !isAmong(word, known));
      return taken.some((place) =>
        // "15 students" from "students get 15 percent off"
        /^\d/.test(place.before)
          ? own.some(({ before }) => before === place.before) &&
            !places.some(({ before, word }) => before === place.before && word === place.word)
          : !isAmong(place.word, stems) && own.some((each) => isBetweenSame(each, place)),
      );
    });
}
