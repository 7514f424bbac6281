// Writes a workbook with one worksheet, in the fewest parts that spreadsheet programs accept.

import { cutText } from '../../common/text.js';
import { type CellValue, columnName } from '../spreadsheet-engine/cells.js';
import { withPlainSigns } from '../spreadsheet-engine/text.js';
import { escapeCharacters } from './texts.js';
import { zip } from './zip.js';

interface WorkbookCell {
  /** As it was typed. */
  readonly text: string;
  /** As it shows. */
  readonly value: CellValue;
}

const LONGEST_NAME = 31;
/** A number with more digits would come back rounded. */
const MOST_DIGITS = 15;
/** Matches numbers in decimal form, but not "007": that is a code, and its zeros matter. */
const PLAIN_DECIMAL = /^-?(?:(?:0|[1-9]\d*)(?:\.\d+)?|\.\d+)$/;
/**
 * Matches `AVG`, the short name of AVERAGE that only Wovent knows. Texts in quotes are matched
 * first, so that nothing in them is replaced.
 */
const SHORT_AVERAGE = /"[^"]*"?|(?<![\w.])(AVG)\s*(?=\()/gi;

const SCHEMAS = 'http://schemas.openxmlformats.org';
const SPREADSHEET = `${SCHEMAS}/spreadsheetml/2006/main`;
const RELATIONSHIPS = `${SCHEMAS}/officeDocument/2006/relationships`;
const TYPES = 'application/vnd.openxmlformats';
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

const xmlText = (text: string): string =>
  escapeCharacters(text).replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

/** Spreadsheet programs refuse a whole file over a name with these signs, or an apostrophe at an end. */
const worksheetName = (title: string): string =>
  cutText(title.replace(/[\\/*?:[\]\p{Cc}]/gu, ''), LONGEST_NAME).replace(/^'+|'+$/g, '') ||
  'Sheet';

function cellXml(address: string, { text, value }: WorkbookCell): string {
  if (text === '') return '';
  if (text.startsWith('=') && text.trim() !== '=') {
    const formula = withPlainSigns(text.slice(1)).replace(SHORT_AVERAGE, (same, name) =>
      name ? 'AVERAGE' : same,
    );
    // Without a result, the program that opens the file computes what Wovent can't.
    const result = typeof value === 'number' ? `<v>${value}</v>` : '';
    return `<c r="${address}"><f>${xmlText(formula)}</f>${result}</c>`;
  }
  if (PLAIN_DECIMAL.test(text) && text.replace(/\D/g, '').length <= MOST_DIGITS) {
    return `<c r="${address}"><v>${Number(text)}</v></c>`;
  }
  return `<c r="${address}" t="inlineStr"><is><t xml:space="preserve">${xmlText(text)}</t></is></c>`;
}

function rowXml(cells: readonly WorkbookCell[], index: number): string {
  const row = index + 1;
  const xml = cells.map((cell, column) => cellXml(columnName(column) + row, cell)).join('');
  return xml && `<row r="${row}">${xml}</row>`;
}

const relationship = (kind: string, target: string): string =>
  `${DECLARATION}<Relationships xmlns="${SCHEMAS}/package/2006/relationships">` +
  `<Relationship Id="rId1" Type="${RELATIONSHIPS}/${kind}" Target="${target}"/></Relationships>`;

/** A workbook whose one worksheet has these rows from A1 on. */
export const writeWorkbook = (title: string, rows: readonly (readonly WorkbookCell[])[]): Blob =>
  zip({
    '[Content_Types].xml':
      `${DECLARATION}<Types xmlns="${SCHEMAS}/package/2006/content-types">` +
      `<Default Extension="rels" ContentType="${TYPES}-package.relationships+xml"/>` +
      '<Default Extension="xml" ContentType="application/xml"/>' +
      `<Override PartName="/xl/workbook.xml" ContentType="${TYPES}-officedocument.spreadsheetml.sheet.main+xml"/>` +
      `<Override PartName="/xl/worksheets/sheet1.xml" ContentType="${TYPES}-officedocument.spreadsheetml.worksheet+xml"/>` +
      '</Types>',
    '_rels/.rels': relationship('officeDocument', 'xl/workbook.xml'),
    'xl/workbook.xml':
      `${DECLARATION}<workbook xmlns="${SPREADSHEET}" xmlns:r="${RELATIONSHIPS}"><sheets>` +
      `<sheet name="${xmlText(worksheetName(title))}" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': relationship('worksheet', 'worksheets/sheet1.xml'),
    'xl/worksheets/sheet1.xml':
      `${DECLARATION}<worksheet xmlns="${SPREADSHEET}">` +
      `<sheetData>${rows.map(rowXml).join('')}</sheetData></worksheet>`,
  });
