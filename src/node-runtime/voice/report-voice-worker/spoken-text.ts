// Rewrites a text for the standard voice, which knows English in ASCII and nothing else: it drops
// any other letter, spells a date digit by digit and reads brackets and asterisks aloud.

import { rewrite } from './rewrite.js';
import { NUMBER_SIGNS, NUMBERS } from './spoken-numbers.js';
import { ADDRESSES, WORDS } from './spoken-words.js';

// The lookbehind keeps a long blank from being searched anew from each of its characters. And a blank may
// belong to one part of the pattern alone, or each further number would double the time: one task called
// "[0, 0, 0 …" would keep everybody's briefing from being read out.
const CITATION =
  /(?<!\s)\s*\[(?:[a-z]{1,9} ?| )?\d{1,3}(?:\s*[,;–-]\s*(?:[a-z]{1,9} ?)?\d{1,3})*\]/gi;

/** Replacements for letters that aren't a plain letter with an accent, and for some signs. */
const SPELLINGS: readonly (readonly [RegExp, string])[] = [
  [/ß/gi, 'ss'],
  [/æ/gi, 'ae'],
  [/œ/gi, 'oe'],
  [/ø/gi, 'o'],
  [/ł/gi, 'l'],
  [/đ/gi, 'd'],
  [/[þð]/gi, 'th'],
  [/ı/g, 'i'],
  [/[‘’ʼ]/g, "'"],
  [/(?<=\d)–(?=\d)/g, ' to '],
  [/\s*[–—]\s*/g, ', '],
  [/[‐−]/g, '-'],
  [/⁄/g, '/'],
  [/&/g, ' and '],
  [/#(?=\d)/g, 'number '],
];

function lineInWords(line: string): string {
  const folded = rewrite(line.replaceAll(CITATION, ''), NUMBER_SIGNS)
    .normalize('NFKD')
    .replaceAll(/\p{M}/gu, '');
  const spoken = rewrite(folded, [...SPELLINGS, ...ADDRESSES, ...NUMBERS, ...WORDS])
    .replaceAll(/[^!-~]|[*#_`~^|\\[\]{}]/g, ' ')
    .replaceAll(/ +/g, ' ')
    .trim();
  return /[a-z\d]/i.test(spoken) ? spoken : '';
}

/** Empty when nothing of the text can be said. A blank line makes the voice pause. */
export const spokenText = (text: string): string =>
  text
    .split(/[\r\n]+/)
    .map(lineInWords)
    .filter(Boolean)
    .join('\n\n');
