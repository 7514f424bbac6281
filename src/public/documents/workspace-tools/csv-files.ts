// CSV files as spreadsheet programs and banks of many countries write them.

import { keptAsText } from '../formula-texts.js';
import { parseCsv, ROWS } from '../spreadsheet-engine.js';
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
      return encoding === 'utf-8' ? { text } : { text, assumedEncoding: encoding };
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

const SEPARATOR = /[,;\t]/;

/** Where all cells are in quotes, only the signs between them are left, which may be tabs. */
const linesOf = (signs: string): string[] =>
  signs.split('\n').filter((line) => /[^ \r]/.test(line));

const count = (line: string, sign: string): number => line.split(sign).length - 1;

/** The sign that stands in most of these lines more often than the comma. */
const separatorIn = (lines: readonly string[]): string | undefined =>
  [';', '\t'].find(
    (sign) =>
      lines.filter((line) => count(line, sign) > count(line, ',')).length > lines.length / 2,
  );

/**
 * The only sign between a table's headings, if all lines have as many of it. The others may then stand in its
 * texts, such as the answers "Monday;Friday" of a survey.
 */
function separatorOfTable([headings = '', ...rows]: readonly string[]): string | undefined {
  const [sign, ...others] = [',', ';', '\t'].filter((each) => headings.includes(each));
  if (sign === undefined || others.length > 0) return undefined;
  return rows.every((row) => count(row, sign) === count(headings, sign)) ? sign : undefined;
}

/** The sign between a text's cells. Where the comma is the decimal sign, it is a semicolon or a tab. */
function separatorOf(text: string): string {
  const start = text.slice(0, SAMPLE_LENGTH);
  const whole = start === text ? text : start.slice(0, start.lastIndexOf('\n') + 1);
  const regular = separatorOfTable(linesOf(whole.replace(QUOTED, '')));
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
  const [line = '', separator = separatorOf(text)] = SEPARATOR_LINE.exec(text) ?? [];
  const rows = parseCsv(text.slice(line.length), MOST_ROWS, separator).map((row) =>
    row.map((cell) => keptAsText(cell.replace(KEPT_AS_TEXT, '$1'))),
  );
  if (isCut && rows.length <= ROWS) throw new Error('CSV file is too large');
  return { rows, hasMore: rows.length === MOST_ROWS || isCut, assumedEncoding };
}
