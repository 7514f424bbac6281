type CsvValue = string | number | boolean | null | undefined;

/** Reads CSV text into rows of texts. Every text is CSV of some kind, so nothing is refused. */
export function parseCsv(text: string, mostRows = Number.POSITIVE_INFINITY): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quoted = false;
  for (let at = 0; at < text.length && rows.length < mostRows; at++) {
    const character = text.charAt(at);
    if (character === '"') {
      if (quoted && text.charAt(at + 1) === '"') {
        cell += '"';
        at++;
      } else {
        quoted = !quoted;
      }
    } else if (quoted || (character !== ',' && character !== '\n')) {
      cell += character;
    } else if (character === ',') {
      row.push(cell);
      cell = '';
    } else {
      row.push(cell.endsWith('\r') ? cell.slice(0, -1) : cell);
      rows.push(row);
      row = [];
      cell = '';
    }
  }
  if (cell !== '' || row.length > 0) rows.push([...row, cell]);
  return rows;
}

const quote = (value: CsvValue): string => `"${String(value ?? '').replaceAll('"', '""')}"`;

/** Writes rows as CSV text with every cell in quotes. */
export const toCsv = (rows: readonly (readonly CsvValue[])[]): string =>
  `${rows.map((row) => row.map(quote).join(',')).join('\r\n')}\r\n`;
