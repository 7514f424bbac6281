// Puts two versions of a text together that were made from the same one, line by line.

type Lines = readonly string[];

/** The lines from `from` up to `to` of the earlier text have become `lines`. */
interface Hunk {
  readonly from: number;
  readonly to: number;
  readonly lines: Lines;
}

/** Comparing takes a step for each pair of lines. Beyond this, all between the first and the last change is one. */
const MOST_PAIRS = 1_000_000;

function hunksOf(before: Lines, after: Lines): Hunk[] {
  let start = 0;
  while (start < before.length && start < after.length && before[start] === after[start])
    start += 1;
  let [i, j] = [before.length, after.length];
  while (i > start && j > start && before[i - 1] === after[j - 1]) [i, j] = [i - 1, j - 1];
  const [rows, columns] = [i - start, j - start];
  if (rows === 0 && columns === 0) return [];
  if (rows * columns > MOST_PAIRS) return [{ from: start, to: i, lines: after.slice(start, j) }];
  // How many lines are common to the rests that begin at each pair of lines.
  const width = columns + 1;
  const common = new Uint32Array((rows + 1) * width);
  const at = (row: number, column: number): number => common[row * width + column] ?? 0;
  const isSame = (row: number, column: number): boolean =>
    before[start + row] === after[start + column];
  for (let row = rows - 1; row >= 0; row -= 1) {
    for (let column = columns - 1; column >= 0; column -= 1) {
      common[row * width + column] = isSame(row, column)
        ? at(row + 1, column + 1) + 1
        : Math.max(at(row + 1, column), at(row, column + 1));
    }
  }
  const hunks: Hunk[] = [];
  let [row, column] = [0, 0];
  while (row < rows || column < columns) {
    const [from, first] = [row, column];
    while (
      (row < rows || column < columns) &&
      !(row < rows && column < columns && isSame(row, column))
    ) {
      if (column === columns || (row < rows && at(row + 1, column) >= at(row, column + 1)))
        row += 1;
      else column += 1;
    }
    if (row > from || column > first) {
      const lines = after.slice(start + first, start + column);
      hunks.push({ from: start + from, to: start + row, lines });
    }
    [row, column] = [row + 1, column + 1];
  }
  return hunks;
}

const isSameHunk = (one: Hunk, other: Hunk): boolean =>
  one.from === other.from && one.to === other.to && one.lines.join('\n') === other.lines.join('\n');

const overlaps = (one: Hunk, other: Hunk): boolean => one.from < other.to && other.from < one.to;

/**
 * Both versions in one. Null where the same line has become two different ones, which only a person can decide;
 * with `insists`, the second version has its way there. What both have added at one place stands one below the other.
 */
export function mergeLines(
  before: Lines,
  first: Lines,
  second: Lines,
  insists = false,
): Lines | null {
  const theirs = hunksOf(before, second);
  // The same change counts once.
  const ours = hunksOf(before, first).filter(
    (hunk) => !theirs.some((each) => isSameHunk(each, hunk)),
  );
  const fitting = ours.filter((hunk) => !theirs.some((other) => overlaps(hunk, other)));
  if (fitting.length < ours.length && !insists) return null;
  // Among additions at one place the texts decide, so that it doesn't matter in which order versions are joined.
  const hunks = [...fitting, ...theirs].sort(
    (one, other) =>
      one.from - other.from ||
      one.to - other.to ||
      ((one.lines[0] ?? '') < (other.lines[0] ?? '') ? -1 : 1),
  );
  const merged: string[] = [];
  let next = 0;
  for (const { from, to, lines } of hunks) {
    merged.push(...before.slice(next, from), ...lines);
    next = to;
  }
  return [...merged, ...before.slice(next)];
}
