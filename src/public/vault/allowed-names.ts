// The name under which a protected record can hold a file whose own name it refuses.

import { attachmentTypeOf } from './record-rules.js';

const LONGEST_NAME = 140;
const OTHERWISE = 'Protected file';

const ACCENT = /\p{M}/gu;
/** Letters that consist of no plain letter and an accent. */
const PLAIN_LETTERS: Readonly<Record<string, string>> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  đ: 'd',
  ð: 'd',
  þ: 'th',
  ł: 'l',
  ı: 'i',
};

function plainLetter(letter: string): string {
  const plain = PLAIN_LETTERS[letter.toLowerCase()] ?? letter;
  return letter === letter.toLowerCase() ? plain : plain.toUpperCase();
}

/** What is left of a name in plain letters. Scripts without any leave at most digits. */
const plainName = (name: string): string =>
  name
    .replace(/['’‘ʼ]/g, '')
    .replace(/[–—]/g, '-')
    .replace(/[^\w.(),-]+/g, ' ')
    .replace(/^[ .,_-]+|[ .,_-]+$/g, '');

/** An allowed name that resembles a refused one, or null for a file that no name would make acceptable. */
export function allowedNameFor(filename: string): string | null {
  const letters = filename
    .normalize('NFKD')
    .replace(ACCENT, '')
    .replace(/[ßæœøđðþłı]/gi, plainLetter);
  const dot = letters.lastIndexOf('.');
  if (dot === -1) return null;
  const ending = letters.slice(dot);
  const rest = plainName(letters.slice(0, dot));
  const stem = /[a-z]/i.test(rest) ? rest : `${OTHERWISE} ${rest}`.trim();
  const name = stem.slice(0, LONGEST_NAME - ending.length).trimEnd() + ending;
  return attachmentTypeOf(name) ? name : null;
}
