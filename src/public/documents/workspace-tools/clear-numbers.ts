// "1,250" and "1.250" are different numbers in different countries, and everybody sees the same sheet. So they
// are written into it in a way that can be read only as they are meant. Left as they are, a total would take
// them for a thousand times more or less.

import { readAmount } from '../../common/amounts.js';
import { hasDecimalComma, hasPointsInThousands } from '../../common/number-signs.js';
import { enteredText, isCalculable, withDecimalPoints } from '../formula-texts.js';
import type { Rows } from './sheet-cells.js';

const DECIMAL_COMMA = /^[-+−]?(?:0|[1-9]\d*),\d+$/;
/** "192.168.178.100" is no number but a computer's address. */
const THOUSANDS = /^([^\d+]{0,5})([1-9]\d{0,2}(?:\.\d{3}){1,2})(\D{0,5})$/;

/** "1,250" becomes "1,2500". */
function withClearComma(text: string): string {
  if (!DECIMAL_COMMA.test(text.trim())) return text;
  const plain = text.trim().replace('−', '-').replace(',', '.');
  const isClear = (other: string): boolean => Number(readAmount(other)?.digits) === Number(plain);
  return [text, `${text.trim()}0`].find(isClear) ?? plain;
}

/** "1.250" becomes "1250". */
function withoutPoints(text: string): string {
  const [, before, number, after] = THOUSANDS.exec(text) ?? [];
  if (number === undefined || readAmount(text) !== null) return text;
  const plain = `${before}${number.replaceAll('.', '')}${after}`;
  return Number.isFinite(Number(plain)) || readAmount(plain) !== null ? plain : text;
}

/** "=SUM(A1*1,19)" becomes "=SUM(A1*1.19)". As it stands, it would add 19. */
function withClearFormula(text: string): string {
  const clear = withDecimalPoints(text);
  return text.startsWith('=') && isCalculable(enteredText(clear)) ? clear : text;
}

/** What makes a typed text clear, and in which languages it must. */
function ruleFor(text: string) {
  if (text.startsWith('=')) return { clear: withClearFormula, isUsual: hasDecimalComma };
  if (text.includes(',')) return { clear: withClearComma, isUsual: hasDecimalComma };
  return { clear: withoutPoints, isUsual: hasPointsInThousands };
}

/** What somebody has typed into a sheet in a browser with this language, in place of what they saw. */
export function withClearNumber(text: string, seen: string, language: string): string {
  const { clear, isUsual } = ruleFor(text);
  // Whoever corrects a colleague's "1,250" or "1.759" goes on with its sign as it is meant there.
  return isUsual(language) && clear(seen) === seen ? clear(text) : text;
}

/** "12,50", "0,125" or "1.200,5 €", in which the comma can only be the decimal sign. */
const CERTAIN_COMMA = /^[-+−]?(?:\d+,\d\d|0,\d+|\d{1,3}(?:[.'’\s]\d{3})+,\d+)\D{0,5}$/;
/** "12.5", "0.125" or "1,200.50". */
const CERTAIN_POINT = /^[-+−]?(?:0\.\d+|(?:[1-9]\d*|\d{1,3}(?:[,'’]\d{3})+)\.(?:\d\d?|\d{4,}))$/;

/** Whether "1,250" is little more than 1 in a table, and "1.250" more than a thousand. */
function isCommaDecimal(cells: readonly string[], separator: string, language: string): boolean {
  const commas = cells.filter((cell) => CERTAIN_COMMA.test(cell)).length;
  const points = cells.filter((cell) => CERTAIN_POINT.test(cell)).length;
  if (commas > 0 || points > 0) return commas > points;
  return separator !== ',' && hasDecimalComma(language);
}

/** A table out of another program, with this sign between its cells. */
export function withClearNumbers(rows: Rows, separator: string, language: string): Rows {
  // Only programs of countries with a decimal comma write semicolons.
  if (separator !== ';' && !hasDecimalComma(language)) return rows;
  const bare = rows.map((row) => row.map((cell) => cell.trim()));
  if (!isCommaDecimal(bare.flat(), separator, language)) return rows;
  const withPoints = new Set(
    bare.flatMap((row) => row.flatMap((cell, at) => (CERTAIN_POINT.test(cell) ? [at] : []))),
  );
  // In French or Polish, blanks divide the thousands, and "2.114" is a room.
  const mayHavePoints = hasPointsInThousands(language) || !hasDecimalComma(language);
  return rows.map((row) =>
    row.map((cell, column) => {
      const clear = withClearComma(cell);
      return mayHavePoints && !withPoints.has(column) ? withoutPoints(clear) : clear;
    }),
  );
}
