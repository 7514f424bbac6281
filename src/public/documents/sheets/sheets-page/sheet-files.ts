// Prints a sheet, and exports and imports it as CSV or XLSX.

import { XLSX_TYPE } from '../../../common/media-types.js';
import { cutText } from '../../../common/text.js';
import { CELL_LENGTH, openPrintPreview } from '../../../ui/document-print.js';
import { offerDownload } from '../../../ui/downloads.js';
import { readCsvFile, sheetCsv } from './csv-files.js';
import {
  addressAt,
  type Block,
  calculate,
  namesOf,
  type SheetTexts,
  shownValue,
} from './sheet-cells.js';

const DOWNLOAD_KEPT_MS = 5000;
const BEYOND_ASCII = /[\u0080-\uffff]/;

export interface FileFormat {
  /** What the file dialog offers. */
  readonly accept: string;
  read(file: Blob): Promise<Block>;
  readonly imported: string;
}

const loadWorkbook = (failure: string) =>
  import('../workbook.js').catch(() => Promise.reject(new Error(failure)));

const download = (content: BlobPart, title: string, extension: string, type: string): void =>
  offerDownload({
    content,
    name: `${title || 'Wovent'}.${extension}`,
    type,
    keptMs: DOWNLOAD_KEPT_MS,
  });

export const CSV: FileFormat = {
  // Android has its own name for the type, and its dialog offers no files of other types.
  accept: '.csv,text/csv,text/comma-separated-values',
  read: (file) => readCsvFile(file, navigator.language),
  imported: 'CSV imported and queued for synchronization',
};

export const XLSX: FileFormat = {
  accept: `.xlsx,${XLSX_TYPE}`,
  read: async (file) => (await loadWorkbook('Workbook engine unavailable')).readWorkbook(file),
  imported: 'Workbook imported and queued for sync',
};

export function exportCsv(title: string, texts: SheetTexts): void {
  const csv = sheetCsv(calculate(texts).map((row) => row.map(({ text }) => text)));
  // Spreadsheet programs take a file without this mark for one in the machine's old encoding.
  const mark = BEYOND_ASCII.test(csv) ? '\ufeff' : '';
  download(mark + csv, title, 'csv', 'text/csv');
}

export async function exportXlsx(title: string, texts: SheetTexts): Promise<void> {
  const { writeWorkbook } = await loadWorkbook('Excel workbook engine unavailable');
  download(writeWorkbook(title, calculate(texts)), title, 'xlsx', XLSX_TYPE);
}

const CELL_LIMIT = CELL_LENGTH.toLocaleString('en-CA');

export function printSheet(title: string, texts: SheetTexts, organization: string): void {
  const rows = calculate(texts);
  const widths = rows.map((row) => row.findLastIndex(({ text }) => text !== '') + 1);
  const width = Math.max(...widths);
  if (width === 0) throw new Error('There are no spreadsheet cells to print');
  const table = rows
    .slice(0, widths.findLastIndex((used) => used > 0) + 1)
    .map((row) => row.slice(0, width).map(({ value }) => shownValue(value, navigator.language)));
  const tooLong = namesOf(
    table.flatMap((row, index) =>
      row.flatMap((text, column) => (text.length > CELL_LENGTH ? [addressAt(index, column)] : [])),
    ),
  );
  const question = `A printed cell holds ${CELL_LIMIT} characters, and there are more in ${tooLong}. Print only the first ${CELL_LIMIT}?`;
  if (tooLong !== '' && !confirm(question)) return;
  const note =
    'Printed values are a snapshot; verify calculations and approved figures before distribution.';
  openPrintPreview({
    title: title || 'Organization spreadsheet',
    mime: 'text/plain',
    table: table.map((row) => row.map((text) => cutText(text, CELL_LENGTH))),
    organization,
    revision: 'Current calculated values',
    classification: 'Shared organization spreadsheet',
    note: tooLong === '' ? note : `${note} Cut to ${CELL_LIMIT} characters: ${tooLong}.`,
  });
}
