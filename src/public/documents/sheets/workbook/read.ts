// Finds a workbook's first visible worksheet and turns its cells into the texts that a member would type.

import { keptAsText } from '../formula-texts.js';
import { textOfNumber } from '../spreadsheet-engine/text.js';
import { momentText, type NumberMeaning, numberText, readNumberStyles } from './dates.js';
import { damaged, notAWorkbook } from './failures.js';
import { takeOverFormulas } from './formulas.js';
import { addressOf } from './references.js';
import { readSharedTexts, unescapeCharacters } from './texts.js';
import { type Archive, openArchive } from './unzip.js';
import { readWorksheet, type StoredCell } from './worksheet.js';
import { isTrue, scanXml } from './xml.js';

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
  let hasOldResults = false;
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
        startsIn1904 ||= isTrue(attributes().get('date1904'));
      } else if (name === 'calcPr') {
        hasOldResults = isTrue(attributes().get('fullCalcOnLoad'));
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
    hasOldResults,
  };
}

/** What a cell shows, which for a formula is its last result. */
function textOfCell({ type, style, value }: StoredCell, lookups: Lookups): string {
  if (value === '') return '';
  switch (type) {
    case 's': {
      const text = lookups.texts.get(Number(value));
      if (text === undefined) throw damaged();
      return keptAsText(text, true);
    }
    case 'n': {
      const number = Number(value);
      if (!Number.isFinite(number)) return value;
      const meaning = lookups.numberStyles.get(style);
      return meaning ? numberText(number, meaning, lookups.startsIn1904) : textOfNumber(number);
    }
    case 'b':
      return String(isTrue(value));
    case 'd':
      return momentText(value);
    case 'str':
      return keptAsText(unescapeCharacters(value), true);
    default:
      return keptAsText(value, true);
  }
}

/** Whether a cell shows a date or a time. */
const isMoment = ({ type, style, value }: StoredCell, { numberStyles }: Lookups): boolean =>
  value !== '' && (type === 'd' || (type === 'n' && typeof numberStyles.get(style) === 'string'));

/** The first visible worksheet from A1 on, as far as the grid reaches. */
export async function readWorkbook(file: Blob) {
  const archive = await openArchive(file);
  const { worksheet, names, texts, styles, ...settings } = await findParts(archive);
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
    startsIn1904: settings.startsIn1904,
  };
  const shown = Object.fromEntries(
    cells.map((cell) => [addressOf(cell), textOfCell(cell, lookups)]),
  );
  const withFormula = cells.filter(({ formula }) => formula !== '');
  const moments = cells.filter((cell) => isMoment(cell, lookups)).map(addressOf);
  const { hasOldResults } = settings;
  const formulas = takeOverFormulas(withFormula, { texts: shown, moments, hasOldResults });
  const results = withFormula.map(addressOf).filter((address) => !formulas.has(address));
  const rows = Array.from({ length: rowCount }, () => Array<string>(columnCount).fill(''));
  for (const cell of cells) {
    const [row, address] = [rows[cell.row - 1], addressOf(cell)];
    if (row) row[cell.column - 1] = formulas.get(address) ?? shown[address] ?? '';
  }
  const hidden = cells
    .filter((cell) => cell.isHidden && (cell.value !== '' || cell.formula !== ''))
    .map(addressOf);
  const [onlySheet = '', ...others] = names;
  return {
    rows,
    hasMore,
    ...(others.length > 0 && { onlySheet }),
    ...(results.length > 0 && { results }),
    ...(hidden.length > 0 && { hidden }),
  };
}
