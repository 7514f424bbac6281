// The numbers and names of a model's text that it must have made up.

import { digitsOf, isNumber, numbersOf } from './numbers.js';
import { stemsOf } from './terms.js';

const PLACEHOLDER = /\[[^[\]]*\]/g;
/** Headings and labels, which may have capitals throughout. */
const LABEL = /\*\*[^*\n]*\*\*|^[ \t]*#+ .*$|^[ \t\d.)*•-]*[^:.\n]{1,60}:/gm;
const SENTENCE = /[^.!?\n:]+/g;

/** Capitalized words inside a sentence; none where, as in German, they are no sign of a name. */
function namesOf(text: string): string[] {
  const sentences = text.replace(PLACEHOLDER, '').replace(LABEL, '').match(SENTENCE) ?? [];
  const inner = sentences.map((sentence) => {
    const words = sentence.match(/[\p{L}\p{M}][\p{L}\p{M}'’-]*/gu) ?? [];
    const rest = words.slice(1);
    const names = rest.filter((word) => /^\p{Lu}\p{Ll}/u.test(word));
    // Where most words have capitals, they are a heading and not names.
    return { rest, names: names.length * 2 > rest.length && rest.length > 1 ? [] : names };
  });
  const words = inner.reduce((sum, { rest }) => sum + rest.length, 0);
  const names = inner.flatMap((sentence) => sentence.names);
  return names.length * 5 > words ? [] : names;
}

/** The numbers and names of a draft that stand nowhere in what its writer was given. */
export function unfoundedFacts(draft: string, given: string): string[] {
  const words = [...stemsOf(given)].filter((stem) => !isNumber(stem));
  const known = new Set([...words, ...numbersOf(given)]);
  const numbers = digitsOf(draft.replace(PLACEHOLDER, '')).filter((number) => !known.has(number));
  const names = namesOf(draft).filter(
    (name) => ![...stemsOf(name)].every((stem) => known.has(stem)),
  );
  return [...new Set([...numbers, ...names])];
}
