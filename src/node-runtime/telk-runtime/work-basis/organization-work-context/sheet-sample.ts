// Which cells of a sheet AI work gets to see.

export interface SampledCell {
  readonly address: string;
  readonly value: string;
}

type Test = (cell: SampledCell) => boolean;

/** Three letters, or one of a script that writes words with fewer. */
const WORD = /\p{L}{3}|\p{Lo}/u;

/** Whether a cell stands where headings do. */
export const isInFirstRow = ({ address }: Pick<SampledCell, 'address'>): boolean =>
  /^[A-Z]{1,4}1$/.test(address);

export const isHeading: Test = (cell) => isInFirstRow(cell) && WORD.test(cell.value);

/** In any record, since no page has a field for it. */
export const REVIEWER = /\b(?:owner|reviewer|responsible|prepared by)\b/i;
export const namesReviewer: Test = ({ value }) => REVIEWER.test(value);

export const isFormula: Test = ({ value }) => value.startsWith('=');

/** What says how a sheet is meant, and how many cells of each kind. Mostly these were written first. */
const TELLING: readonly (readonly [test: Test, most: number])[] = [
  [isHeading, 4],
  [namesReviewer, 1],
  [isFormula, 1],
];

/**
 * The newest cells, in their order, and those that tell how the sheet is meant. Without its headings a long
 * sheet would be said to have none.
 */
export function sampleOf(cells: readonly SampledCell[], most: number): readonly SampledCell[] {
  if (cells.length <= most) return cells;
  const telling = TELLING.flatMap(([test, few]) => cells.filter(test).slice(0, few));
  const chosen = new Set([...new Set([...telling, ...cells])].slice(0, most));
  return cells.filter((cell) => chosen.has(cell));
}
