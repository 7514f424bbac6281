// A text that was cut must not pass for a whole one. The lookbehinds let a pattern begin only at the
// start of a blank or of a word, so that a hostile text takes no quadratic time.

import { cutText } from '../../public/common/text.js';
import { isUnspaced, wordsIn } from '../common/words.js';

/** Marks a text that was cut, and drops its last word: "$15" may be the beginning of "$1500". */
export function brokenOff(beginning: string): string {
  const run = /(?<!\S)\S*$/.exec(beginning)?.[0] ?? '';
  // In a script without blanks, the run after the last blank can be the whole text.
  const last = isUnspaced(run) ? (wordsIn(run).at(-1) ?? '') : '';
  return last
    ? `${beginning.slice(0, -last.length)} …`
    : `${beginning.replace(/(?<!\s)\s+\S*$/, '')} …`;
}

/** Marks a text that was cut, and ends it with a whole sentence where it has one. */
export function endedEarly(beginning: string): string {
  // Drops the number or bullet of a list item whose text was cut off.
  const text = beginning
    .trimEnd()
    .replace(/(?<=\s)(?:\d\d?[.)]|[-*•])$/, '')
    .trimEnd();
  const whole = /^.*(?:[.!?]["”')]?(?=\s)|[。！？]["”')」』）]?)/su.exec(`${text} `)?.[0];
  return whole ? `${whole} …` : brokenOff(beginning);
}

/** The text, or as much of it as fits with the mark of a cut. */
export const fitText = (text: string, length: number): string =>
  text.length <= length ? text : endedEarly(cutText(text, length - 2));
