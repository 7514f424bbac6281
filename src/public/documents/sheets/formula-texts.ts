// Texts that begin with "=", as people type them and other programs write them. Not each is a formula.

import { withoutAnchors, withPlainSigns, withWholeNumbers } from './spreadsheet-engine/text.js';
import { makeCalculator } from './spreadsheet-engine.js';

/** Far from every cell that a formula may name. */
const OWN_CELL = 'ZZ999';

/** A formula that names its own cell is read no further, so anything may follow. */
const UNREADABLE: ReadonlySet<unknown> = new Set(['#ERROR!', '#CYCLE!']);

/** Whether a formula can be calculated, whatever stands in the cells that it names. */
export const isCalculable = (formula: string): boolean =>
  !UNREADABLE.has(makeCalculator({ [OWN_CELL]: formula }).value(OWN_CELL));

/**
 * The text that a sheet stores for an entered one. In a formula, printed signs such as "×" become plain ones,
 * because audits and other programs don't know them. "$A$1" becomes "A1", and "13%" becomes "0.13".
 */
export const enteredText = (text: string): string =>
  text.startsWith('=') ? withWholeNumbers(withoutAnchors(withPlainSigns(text))) : text;

/** Matches what is meant as a formula all the same: it begins with a cell or a function. */
const MEANT_AS_FORMULA = /^=[\s\d.,*/+(-]*(?:\$?[A-Z]{1,3}\$?[1-9]|[A-Z][A-Z\d.]*\()/i;

/**
 * A pasted or imported text as the sheet keeps it. Headings such as "=== Income ===" and remarks such as
 * "=> see below" get a blank in front, without which they would be formulas that fail. So does a formula that
 * its file has as a text, for readers to see.
 */
export function keptAsText(text: string, isTextInFile = false): string {
  if (!text.startsWith('=')) return text;
  // Formulas that no program can read leave Wovent as texts, and come back as what they were.
  const isFormula = isCalculable(enteredText(text)) ? !isTextInFile : MEANT_AS_FORMULA.test(text);
  return isFormula ? text : ` ${text}`;
}

/** How a formula begins in other programs, which may skip a tab or a quote before it. With a blank there, it is a text. */
const BEGINS_FORMULA = /^(?! )["\s]*[=+@＝＋＠－-]/;
/** A call of a function, or a reference to another sheet, file or program. "- Ada!" and "+49 (0)171" have neither. */
const CALL_OR_REFERENCE = /\p{L}[\d_.]*\s*\(|\S[!#|]\S/u;

/**
 * Whether another program might reach beyond its file for a text. Each names its functions in its own language, so
 * of all that begins with "=", only the formulas of the sheet itself certainly don't.
 */
function mayReachOutside(text: string): boolean {
  if (!BEGINS_FORMULA.test(text)) return false;
  const formula = text.normalize('NFKC').trim();
  return (
    !isCalculable(formula.replace(/^[=@]?/, '=')) &&
    (formula.startsWith('=') || CALL_OR_REFERENCE.test(formula))
  );
}

const asText = (text: string): string => (mayReachOutside(text) ? ` ${text}` : text);

/** Where the next cell begins for a program that expects another sign than the comma between them. */
const CELL_START = /(?<=[;\t\r\n])/;

/**
 * A cell's text for a CSV file. An editor can have written it, or somebody who has been removed since, and as a
 * formula it could tell them what whoever exports the sheet has in it.
 */
export const withoutOutsideFormulas = (text: string): string =>
  text.startsWith('=') && isCalculable(text)
    ? text
    : asText(text.split(CELL_START).map(asText).join(''));
