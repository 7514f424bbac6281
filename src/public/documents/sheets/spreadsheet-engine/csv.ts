// The node runs this module too.

type CsvValue = string | number | boolean | null | undefined;

/** Reads CSV text into rows of texts. Every text is CSV of some kind, so nothing is refused. */
export function parseCsv(
  text: string,
  mostRows = Number.POSITIVE_INFINITY,
  separator = ',',
): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quoted = false;
  /**
   * Whether the cell holds nothing but blanks so far. Only then does a quotation mark begin a
   * quoted text. Elsewhere it is an ordinary character, as in `5" nails`.
   */
  let mayOpen = true;
  for (let at = 0; at < text.length && rows.length < mostRows; at++) {
    const character = text.charAt(at);
    if (quoted) {
      if (character !== '"') {
        cell += character;
      } else if (text.charAt(at + 1) === '"') {
        cell += '"';
        at++;
      } else {
        quoted = false;
      }
    } else if (character === '"' && mayOpen) {
      quoted = true;
      mayOpen = false;
    } else if (character === separator) {
      row.push(cell);
      cell = '';
      mayOpen = true;
    } else if (character === '\n') {
      row.push(cell.endsWith('\r') ? cell.slice(0, -1) : cell);
      rows.push(row);
      row = [];
      cell = '';
      mayOpen = true;
    } else {
      cell += character;
      mayOpen &&= character === ' ' || character === '\t';
    }
  }
  if (cell !== '' || row.length > 0) rows.push([...row, cell]);
  return rows;
}

const quote = (value: CsvValue): string => `"${String(value ?? '').replaceAll('"', '""')}"`;

/** Writes rows as CSV text with every cell in quotes. */
export const toCsv = (rows: readonly (readonly CsvValue[])[]): string =>
  `${rows.map((row) => row.map(quote).join(',')).join('\r\n')}\r\n`;
