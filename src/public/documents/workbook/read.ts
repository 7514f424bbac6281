// Finds a workbook's first visible worksheet and turns its cells into the texts that a member would type.

import { textOfNumber } from '../spreadsheet-engine/text.js';
import { momentText, type NumberMeaning, numberText, readNumberStyles } from './dates.js';
import { damaged, notAWorkbook } from './failures.js';
import { readSharedTexts, unescapeCharacters } from './texts.js';
import { type Archive, openArchive } from './unzip.js';
import { readWorksheet, type StoredCell } from './worksheet.js';
import { scanXml } from './xml.js';

interface Relationship {
  readonly id: string;
  /** The last word of its type, such as "worksheet". */
  readonly kind: string;
  readonly target: string;
}

/** What the cells of a worksheet refer to. */
interface Lookups {
  readonly texts: ReadonlyMap<number, string>;
  readonly numberStyles: ReadonlyMap<number, NumberMeaning>;
  readonly startsIn1904: boolean;
}

/** The name of the entry that a relationship of the part at `source` points to. */
function resolve(source: string, { target }: Relationship): string {
  const names = target.startsWith('/') ? [] : source.split('/').slice(0, -1);
  for (const name of target.split('/')) {
    if (name === '..') names.pop();
    else if (name !== '.' && name !== '') names.push(name);
  }
  return names.join('/');
}

/** The relationships of a part; those of the whole archive for "". */
async function relationshipsOf(archive: Archive, source: string): Promise<Relationship[]> {
  const nameStart = source.lastIndexOf('/') + 1;
  const path = `${source.slice(0, nameStart)}_rels/${source.slice(nameStart)}.rels`;
  const found: Relationship[] = [];
  if (!archive.has(path)) return found;
  await scanXml(archive.read(path), {
    open(name, attributes) {
      if (name !== 'Relationship') return;
      const given = attributes();
      const kind = given.get('Type')?.split('/').at(-1) ?? '';
      found.push({ id: given.get('Id') ?? '', kind, target: given.get('Target') ?? '' });
    },
  });
  return found;
}

async function findParts(archive: Archive) {
  const main = (await relationshipsOf(archive, '')).find(({ kind }) => kind === 'officeDocument');
  if (!main) throw notAWorkbook();
  const workbook = resolve('', main);
  const related = await relationshipsOf(archive, workbook);
  const worksheets = new Map(
    related.filter(({ kind }) => kind === 'worksheet').map((sheet) => [sheet.id, sheet]),
  );
  let first: Relationship | undefined;
  const names: string[] = [];
  let hasHidden = false;
  let isWorkbook = false;
  let startsIn1904 = false;
  await scanXml(archive.read(workbook), {
    open(name, attributes) {
      isWorkbook ||= name === 'workbook';
      if (!isWorkbook) throw notAWorkbook();
      if (name === 'sheet') {
        const sheet = attributes();
        // Hidden worksheets are skipped. They may be private, and an import is shared with all
        // members at once.
        if (/hidden/i.test(sheet.get('state') ?? '')) hasHidden = true;
        else {
          const worksheet = worksheets.get(sheet.get('id') ?? '');
          first ??= worksheet;
          if (worksheet) names.push(sheet.get('name') ?? '');
        }
      } else if (name === 'workbookPr') {
        startsIn1904 ||= ['1', 'true'].includes(attributes().get('date1904') ?? '');
      }
    },
  });
  if (!first)
    throw new Error(hasHidden ? 'Workbook has no visible sheets' : 'Workbook has no sheets');
  const pathOf = (wanted: string): string | undefined => {
    const part = related.find(({ kind }) => kind === wanted);
    return part && resolve(workbook, part);
  };
  return {
    worksheet: resolve(workbook, first),
    names,
    texts: pathOf('sharedStrings'),
    styles: pathOf('styles'),
    startsIn1904,
  };
}

function textOfCell({ type, style, value, formula }: StoredCell, lookups: Lookups): string {
  if (formula !== '') return `=${formula}`;
  if (value === '') return '';
  switch (type) {
    case 's': {
      const text = lookups.texts.get(Number(value));
      if (text === undefined) throw damaged();
      return text;
    }
    case 'n': {
      const number = Number(value);
      if (!Number.isFinite(number)) return value;
      const meaning = lookups.numberStyles.get(style);
      return meaning ? numberText(number, meaning, lookups.startsIn1904) : textOfNumber(number);
    }
    case 'b':
      return String(value === '1' || value === 'true');
    case 'd':
      return momentText(value);
    case 'str':
      return unescapeCharacters(value);
    default:
      return value;
  }
}

/**
 * The first visible worksheet from A1 on, as far as the grid reaches, and whether it has more. It is named
 * when the workbook has others, which aren't read.
 */
export async function readWorkbook(
  file: Blob,
): Promise<{ readonly rows: string[][]; readonly hasMore: boolean; readonly onlySheet?: string }> {
  const archive = await openArchive(file);
  const { worksheet, names, texts, styles, startsIn1904 } = await findParts(archive);
  const { cells, rowCount, columnCount, hasMore } = await readWorksheet(archive, worksheet);
  const valuesOf = (type: string) =>
    cells.filter((cell) => cell.type === type && cell.value !== '');
  const usedTexts = new Set(valuesOf('s').map(({ value }) => Number(value)));
  const usedStyles = new Set(valuesOf('n').map(({ style }) => style));
  const lookups: Lookups = {
    texts:
      texts && usedTexts.size > 0 ? await readSharedTexts(archive, texts, usedTexts) : new Map(),
    numberStyles:
      styles && usedStyles.size > 0
        ? await readNumberStyles(archive, styles, usedStyles)
        : new Map(),
    startsIn1904,
  };
  const rows = Array.from({ length: rowCount }, () => Array<string>(columnCount).fill(''));
  for (const cell of cells) {
    const row = rows[cell.row - 1];
    if (row) row[cell.column - 1] = textOfCell(cell, lookups);
  }
  const [onlySheet = '', ...others] = names;
  return { rows, hasMore, ...(others.length > 0 && { onlySheet }) };
}
