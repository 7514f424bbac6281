// Whether other spreadsheet programs can read a formula that Wovent can't calculate. People write "=5 kg" or
// "=A1 x 2" into a cell, and in every country a file wants "SUM(A1,A2)" and "1.5" instead of "SUM(A1;A2)" and
// "1,5".

/** What a formula consists of, with the letter that stands for it: v for a value, f for a function, o for a sign. */
const PARTS: readonly (readonly [part: string, letter: string])[] = [
  ['\\s+', ''],
  ['"(?:[^"]|"")*"', 'v'],
  ['\\{[^{}]*\\}', 'v'],
  ['#(?:REF!|DIV/0!|N/A|NAME\\?|NULL!|NUM!|VALUE!)', 'v'],
  // Cells, columns, rows and numbers
  ['\\$?[A-Z]{1,3}\\$?[1-9]\\d{0,6}(?![\\p{L}\\d_.(])', 'v'],
  ['\\$?[A-Z]{1,3}:\\$?[A-Z]{1,3}(?![\\p{L}\\d_.(])', 'v'],
  ['(?<!\\d)\\$?\\d+:\\$?\\d+', 'v'],
  ['(?<!\\d)(?:\\d+(?:\\.\\d*)?|\\.\\d+)(?:E[-+]?\\d+)?(?![\\p{L}\\d_.])', 'v'],
  ['[\\p{L}_][\\p{L}\\d_.]*(?=\\()', 'f'],
  ['[\\p{L}_][\\p{L}\\d_.]*', 'v'],
  ['<=|>=|<>|[*/^&=<>:]', 'o'],
];
const PART = new RegExp(PARTS.map(([part]) => `(${part})`).join('|'), 'giu');

const VALUE = '[-+]*v%*';
const EXPRESSION = `${VALUE}(?:[-+o]${VALUE})*`;
const BRACKETS = new RegExp(
  `f\\((?:${EXPRESSION})?(?:,(?:${EXPRESSION})?)*\\)|(?<!f)\\(${EXPRESSION}\\)`,
  'g',
);
const WHOLE = new RegExp(`^${EXPRESSION}$`);

/** Other programs read no more. */
const LONGEST = 8192;
const DEEPEST = 64;

/** A reference to another sheet or to a table isn't readable: the workbook would have neither. */
export function isReadable(formula: string): boolean {
  if (formula.length > LONGEST) return false;
  let rest = formula.replace(PART, (_, ...parts: (string | undefined)[]) => {
    const index = parts.findIndex((part) => part !== undefined);
    return PARTS[index]?.[1] ?? '';
  });
  for (let depth = 0; depth < DEEPEST && rest.includes('('); depth++) {
    rest = rest.replace(BRACKETS, 'v');
  }
  return WHOLE.test(rest);
}
