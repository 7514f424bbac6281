// Rewrites a text for the standard voice, which knows English in ASCII and nothing else: it drops
// any other letter, spells a date digit by digit and reads brackets and asterisks aloud.

const CITATION = /\s*\[(?:[a-z]{0,9} ?\d{1,3}(?:\s*[,;–-]\s*[a-z]{0,9} ?\d{1,3})*)\]/gi;
const DATE = /\b(\d{4}-\d\d-\d\d)(?:T(\d\d:\d\d)(?::\d\d(?:\.\d+)?)?(Z?))?\b/g;
const LONG_DATE = new Intl.DateTimeFormat('en-US', { dateStyle: 'long', timeZone: 'UTC' });

/** What stands for the letters that are no plain letter with an accent, and for some signs. */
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
  [/€ ?(\d+(?:[.,]\d+)*)/g, '$1 euros'],
  [/£ ?(\d+(?:[.,]\d+)*)/g, '$1 pounds'],
  [/€/g, ' euros '],
  [/°/g, ' degrees '],
  [/&/g, ' and '],
  [/@/g, ' at '],
  [/#(?=\d)/g, 'number '],
  // It would say no more than the hour's number.
  [/(?<![\d:])(\d\d?):00(?![\d:]| ?[ap]\.?m\b)/gi, "$1 o'clock"],
  [/\bAI\b/g, 'A-I'],
];

function dateInWords(written: string, day: string, time?: string, zone?: string): string {
  const date = new Date(day);
  // A number that only looks like a date, such as a part number, is left as it is.
  if (Number.isNaN(date.getTime()) || !date.toISOString().startsWith(day)) return written;
  return `${LONG_DATE.format(date)}${time ? ` at ${time}` : ''}${zone ? ' UTC' : ''}`;
}

/** Empty when nothing of the text can be said. */
export function spokenText(text: string): string {
  const folded = text
    .replaceAll(CITATION, '')
    .replaceAll(DATE, dateInWords)
    .normalize('NFKD')
    .replaceAll(/\p{M}/gu, '');
  const spoken = SPELLINGS.reduce((all, [from, to]) => all.replaceAll(from, to), folded)
    .replaceAll(/[^!-~]|[*#_`~^|\\[\]{}]/g, ' ')
    .replaceAll(/ +/g, ' ')
    .trim();
  return /[a-z\d]/i.test(spoken) ? spoken : '';
}
