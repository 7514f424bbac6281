// CSV files as spreadsheet programs and banks of many countries write them.

import { hasDecimalComma } from '../../common/number-signs.js';
import { keptAsText, reachesOutside } from '../formula-texts.js';
import { COLS, parseCsv, ROWS, toCsv } from '../spreadsheet-engine.js';
import { withClearNumbers } from './clear-numbers.js';
import type { Block } from './sheet-cells.js';

/** How many bytes of a file are read, and how many of its rows are searched for values beyond the grid. */
const MOST_BYTES = 12 * 1024 * 1024;
const MOST_ROWS = 10 * ROWS;

/**
 * Many programs save CSV in the machine's old encoding, which depends on its language. All languages
 * that aren't named here have `WESTERN`.
 */
const OLD_ENCODINGS: readonly (readonly [languages: RegExp, encoding: string])[] = [
  [/^ja\b/, 'Shift_JIS'],
  [/^ko\b/, 'EUC-KR'],
  [/^zh-(?:TW|HK|MO|Hant)/i, 'Big5'],
  [/^zh\b/, 'GBK'],
  [/^(?:cs|hr|hu|pl|ro|sk|sl)\b/, 'Windows-1250'],
  [/^(?:be|bg|mk|ru|sr|uk)\b/, 'Windows-1251'],
  [/^el\b/, 'Windows-1253'],
  [/^tr\b/, 'Windows-1254'],
  [/^he\b/, 'Windows-1255'],
  [/^(?:ar|fa)\b/, 'Windows-1256'],
];
const WESTERN = 'Windows-1252';

/**
 * What a Mac's letters become in the encoding of Windows: "ü" becomes "Ÿ", "é" becomes "Ž", and others become
 * control characters. Old versions of Node.js make these of all of them.
 */
const FROM_MAC = /\p{L}[ŠŽŸ‡ˆ§\u0087\u0088\u008a\u008d-\u0090\u009f]\p{Ll}/u;

interface DecodedText {
  readonly text: string;
  readonly assumedEncoding?: string;
}

/** Reads a file's bytes, whose last character may be incomplete if the file was cut. */
function decodeText(bytes: Uint8Array, isCut: boolean, language: string): DecodedText {
  const decode = (encoding: string, fatal = false): string =>
    new TextDecoder(encoding, { fatal }).decode(bytes, { stream: isCut });
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return { text: decode('utf-16le') };
  if (first === 0xfe && second === 0xff) return { text: decode('utf-16be') };
  const [, local = WESTERN] = OLD_ENCODINGS.find(([languages]) => languages.test(language)) ?? [];
  for (const encoding of ['utf-8', local]) {
    try {
      const text = decode(encoding, true);
      if (encoding === 'utf-8') return { text };
      if (encoding !== WESTERN || !FROM_MAC.test(text)) return { text, assumedEncoding: encoding };
      return { text: decode('macintosh'), assumedEncoding: 'Mac OS Roman' };
    } catch {
      // It holds bytes that this encoding doesn't have.
    }
  }
  return { text: decode(WESTERN), assumedEncoding: WESTERN };
}

const SAMPLE_LENGTH = 10_000;
const QUOTED = /"[^"]*"/g;
/** A comma between digits may be the decimal sign, and one in quotes belongs to a text. */
const NO_SEPARATORS = /"[^"]*"|(?<=\d),(?=\d)/g;

/** A sign before a blank is mostly one of the text, as in "5 Quay Road, Halifax". */
const PUNCTUATION = /[,;](?= )/g;

const SEPARATORS = [',', ';', '\t', '|'];
const SEPARATOR = /[,;\t|]/;

/** Where all cells are in quotes, only the signs between them are left, which may be tabs. */
const linesOf = (signs: string): string[] =>
  signs.split('\n').filter((line) => /[^ \r]/.test(line));

const count = (line: string, sign: string): number => line.split(sign).length - 1;

/** The sign that stands in most of these lines more often than the comma. */
const separatorIn = (lines: readonly string[]): string | undefined =>
  SEPARATORS.find(
    (sign) =>
      lines.filter((line) => count(line, sign) > count(line, ',')).length > lines.length / 2,
  );

/**
 * The only sign between a table's headings, if all lines have as many of it. The others may then stand in its
 * texts, such as the answers "Monday;Friday" of a survey.
 */
function separatorOfTable([headings = '', ...rows]: readonly string[]): string | undefined {
  const [sign, ...others] = SEPARATORS.filter((each) => headings.includes(each));
  if (sign === undefined || others.length > 0) return undefined;
  return rows.every((row) => count(row, sign) === count(headings, sign)) ? sign : undefined;
}

/** One amount, with its sign or currency on either side. */
const DECIMAL_COMMA = /^[^\d,;\t|]{0,5}\d[\d.'’\p{Zs}]*,\d+[^\d,;\t|]{0,5}$/u;

/** Whether there is only one column, so that all commas belong to its amounts. Elsewhere they make two of it. */
const isOneColumn = (lines: readonly string[], language: string): boolean =>
  hasDecimalComma(language) &&
  lines.every((line) => DECIMAL_COMMA.test(line) || !SEPARATOR.test(line));

/**
 * The sign between a text's cells, or '' if there is only one column. Where the comma is the decimal sign, it
 * is a semicolon or a tab.
 */
function separatorOf(text: string, language: string): string {
  const start = text.slice(0, SAMPLE_LENGTH);
  const whole = start === text ? text : start.slice(0, start.lastIndexOf('\n') + 1);
  const unquoted = linesOf(whole.replace(QUOTED, ''));
  if (isOneColumn(unquoted, language)) return '';
  const regular = separatorOfTable(unquoted);
  if (regular !== undefined) return regular;
  const sample = start.replace(NO_SEPARATORS, '');
  const lines = linesOf(sample.replace(PUNCTUATION, ''));
  // Banks write a few lines of text above the table. In a quiet month they are the most.
  const rows = lines.filter((line) => SEPARATOR.test(line));
  return separatorIn(rows.length > 1 ? rows : lines) ?? separatorIn(linesOf(sample)) ?? ',';
}

/** How a file says in a line of its own which sign stands between its cells. */
const SEPARATOR_LINE = /^"?sep=([^\w\s"]|\t)"?\r?(?:\n|$)/i;

/** How banks keep spreadsheet programs from taking a code for a number or a date: `="007"`. */
const KEPT_AS_TEXT = /^="([^"]*)"$/;

/** Reads a CSV file on a device with this language. */
export async function readCsvFile(file: Blob, language: string): Promise<Block> {
  const isCut = file.size > MOST_BYTES;
  const bytes = new Uint8Array(await file.slice(0, MOST_BYTES).arrayBuffer());
  const { text: decoded, assumedEncoding } = decodeText(bytes, isCut, language);
  if (decoded.includes('\0')) throw new Error('This file is not CSV text');
  // Some programs on Macs end a line with this sign alone. The whole table would be one row.
  const text = decoded.includes('\n') ? decoded : decoded.replaceAll('\r', '\n');
  const [line = '', separator = separatorOf(text, language)] = SEPARATOR_LINE.exec(text) ?? [];
  const read = parseCsv(text.slice(line.length), MOST_ROWS, separator);
  // A sheet that Wovent has exported: its numbers are clear already, and "1.759" is little more than 1.
  const isWholeGrid = read.length === ROWS && read.every(({ length }) => length === COLS);
  const rows = (isWholeGrid ? read : withClearNumbers(read, separator, language)).map((row) =>
    row.map((cell) => keptAsText(cell.replace(KEPT_AS_TEXT, '$1'))),
  );
  if (isCut && rows.length <= ROWS) throw new Error('CSV file is too large');
  return { rows, hasMore: rows.length === MOST_ROWS || isCut, assumedEncoding };
}

/** A sheet's texts as CSV. Only a blank in front keeps other programs from taking one for a formula. */
export const sheetCsv = (rows: readonly (readonly string[])[]): string =>
  toCsv(rows.map((row) => row.map((text) => (reachesOutside(text) ? ` ${text}` : text))));
