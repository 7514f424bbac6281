// Addresses, abbreviations and names as the standard voice says them right.

import type { Rewriting } from './rewrite.js';

const spelled = (letters: string): string => letters.toUpperCase().split('').join('-');

const SIGNS: Readonly<Record<string, string>> = {
  '.': 'dot',
  '@': 'at',
  '/': 'slash',
  '-': 'dash',
  _: 'underscore',
};

const addressInWords = (address: string): string =>
  address
    .replace(/^https?:\/\//i, '')
    .replaceAll(/[.@/_-]/g, (sign) => ` ${SIGNS[sign]} `)
    // The top-level domain of a country is spelled out.
    .replaceAll(/(?<= dot )[a-z]{2}(?= |$)/gi, spelled);

const ADDRESS = [
  'https?://\\S*[\\w/]',
  '[\\w.+-]+@[\\w-]+(?:\\.[\\w-]+)+',
  // A host with its path, or a file name. Its ending is in lower case: a capital after a full stop
  // begins a sentence whose space is missing.
  '(?=[\\d-]*[A-Za-z])[\\w-]{2,}(?:\\.[\\w-]{2,})*\\.[a-z]{2,}\\b(?:/\\S*[\\w/])?',
].join('|');

export const ADDRESSES: readonly Rewriting[] = [
  [new RegExp(`\\b(?:${ADDRESS})`, 'g'), addressInWords],
  [/@/g, ' at '],
];

/** Short words that people write in capitals; the voice takes some for American states. */
const SHORT_WORDS = new Set(
  `an as at be by do go he hi if in is me my no of oh on or so to up we
   act add age air all and any are art ask bad bag bar bay bed big bin bit box boy bus but buy can car cat cup
   cut dad day did dog dry due eat egg end eye far fee few fit fix fly for fox fun gas get got gym had has hat
   her hey him his hit hot how hut ice ill inc ink its job key kid law lay led leg let lid lie log lot low man
   map may men met mix mom mud mum net new nor not now nut off oil old one our out own pan pay pen per pet pie
   pin pot put ram raw red rip row rub run sad say sea see set she shy sim sit six sky son spa spy sum tap tax
   tea ten the tie tin tip toe too top toy try tub two use van via war was way web wet why win won yes yet you zip
   mon tue wed thu fri sat sun jan feb mar apr jun jul aug sep oct nov dec`.split(/\s+/),
);
const ROMAN_NUMERAL = /^[IVX]+$/;

function capitalsInWords(written: string, capitals = '', ending = ''): string {
  const word = capitals.toLowerCase();
  if (SHORT_WORDS.has(word)) return `${word}${ending}`;
  return ROMAN_NUMERAL.test(capitals) ? written : `${spelled(capitals)}${ending && "'s"}`;
}

/** The beginnings of names that the voice can pronounce. It would spell out any other name. */
const SAYABLE = new RegExp(
  `^(?:${[
    '[a-z]?[aeiouy]',
    '(?:b[hjlr]|c[hlrwz]|d[hjlrvwz]|f[jlr]|g[hjlmnrw]|h[lrsw]|k[hjlmnrw]|l[hl])[aeiouy]',
    '(?:p[fhlmnrst]|rh|s[cfhjklmnpqrtvwz]|t[hjkrstvw]|v[lr]|w[hr]|z[bhlvw])[aeiouy]',
    '(?:chl|chr|grz|pfl|phl|phr|prz|sch[lmnrw]?|scl|scr|shr|skr|sph|spl|spr|str|szcz|thr|thw)[aeiouy]',
    'mc',
  ].join('|')})`,
  'i',
);

function nameInWords(name: string): string {
  if (SAYABLE.test(name)) return name;
  if (/^[JMN]h[aeiouy]/.test(name)) return name.replace('h', '');
  if (/^[MN]/.test(name)) return `E${name.toLowerCase()}`;
  return name.replace(/^(?:[BCDGKPSTZ]h|.)/, '$&e');
}

export const WORDS: readonly Rewriting[] = [
  [/(?<![\w'$])([A-Z]{2,3})('?s)?(?!'?[A-Za-z])/g, capitalsInWords],
  [/\bTues?\b/g, 'Tuesday'],
  [/\bThu(?:rs?)?\b/g, 'Thursday'],
  [/\bNguyen\b/g, 'Newin'],
  [/\b[A-Z][a-z]+[aeiouy][a-z]*\b/g, nameInWords],
];
