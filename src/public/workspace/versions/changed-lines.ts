// The node runs this module too.

// Which lines have changed between two texts.

export type Lines = readonly string[];

/** Lines that two texts have in common, with those before them. */
interface Run {
  readonly from: number;
  readonly to: number;
  /** Where it begins in the later text. */
  readonly start: number;
  readonly previous: Run | undefined;
}

/** So many lines may have been added or removed between the first change and the last one, or all of it is one change. */
const MOST_CHANGES = 100;

/**
 * The common lines that leave the fewest others over, or null where there are too many of those. It tries how far
 * one gets without any change, with one, with two and so on. All ways on which equally many more lines were removed
 * than added meet in the same places, so only the one that has got furthest counts.
 */
function commonRuns(before: Lines, after: Lines): { readonly last: Run | undefined } | null {
  // By how many more lines were removed, from -MOST_CHANGES on: how far one has got, and the common lines before.
  const middle = MOST_CHANGES + 1;
  const furthest = new Int32Array(2 * middle + 1).fill(-1);
  const runs: (Run | undefined)[] = [];
  furthest[middle + 1] = 0;
  for (let changes = 0; changes <= MOST_CHANGES; changes += 1) {
    for (let removed = -changes; removed <= changes; removed += 2) {
      const adding = furthest[middle + removed + 1] ?? -1;
      const removing = furthest[middle + removed - 1] ?? -1;
      const isAddition = adding > removing;
      const from = isAddition ? adding : removing + 1;
      let at = from;
      while (
        at < before.length &&
        at - removed < after.length &&
        before[at] === after[at - removed]
      ) {
        at += 1;
      }
      const previous = runs[middle + removed + (isAddition ? 1 : -1)];
      const last = at > from ? { from, to: at, start: from - removed, previous } : previous;
      if (at >= before.length && at - removed >= after.length) return { last };
      furthest[middle + removed] = at;
      runs[middle + removed] = last;
    }
  }
  return null;
}

/** One change: the lines from `from` up to `to` of the earlier text have become `lines`. */
export interface Hunk {
  readonly from: number;
  readonly to: number;
  readonly lines: Lines;
}

/**
 * How much two lines have in common at their ends; 0 where that is less than a third of the shorter one. What is in one
 * piece counts more: "Row 2" has become "Row 2, by 11", and "Row 1" hasn't.
 */
function likeness(one: string, other: string): number {
  const length = Math.min(one.length, other.length);
  let start = 0;
  while (start < length && one[start] === other[start]) start += 1;
  let end = 0;
  while (end < length - start && one.at(-1 - end) === other.at(-1 - end)) end += 1;
  return 3 * (start + end) >= length ? start ** 2 + end ** 2 : 0;
}

/** Each line is compared with each other one, so their characters times their number are limited, and so are the pairs. */
const MOST_COMPARED = 40_000;
const MOST_PAIRS = 900;

/**
 * Somebody who corrects a line and adds another one below it makes two changes. So a hunk falls into parts at the line
 * that is most like one of the earlier ones. Where none is, each of these was removed, and the others were added.
 */
function split(before: Lines, hunk: Hunk): readonly Hunk[] {
  const { from, to, lines } = hunk;
  const removed = before.slice(from, to);
  // A text of a single line, such as a title, has become another one.
  const isWhole = before.length === 1 && lines.length === 1;
  const isLong =
    removed.length * lines.length > MOST_PAIRS ||
    removed.join('\n').length * lines.length > MOST_COMPARED;
  // Somebody has ticked a long list, for instance.
  if (isLong && removed.length === lines.length) {
    return lines.map((line, at) => ({ from: from + at, to: from + at + 1, lines: [line] }));
  }
  if (isWhole || isLong) return [hunk];
  let best = { line: 0, place: 0, likeness: 0 };
  for (const [place, earlier] of removed.entries()) {
    for (const [line, later] of lines.entries()) {
      const found = likeness(earlier, later);
      if (found > best.likeness) best = { line, place: from + place, likeness: found };
    }
  }
  const { line, place } = best;
  if (best.likeness === 0) {
    const removals = removed.map((_, at) => ({ from: from + at, to: from + at + 1, lines: [] }));
    return lines.length > 0 ? [...removals, { from: to, to, lines }] : removals;
  }
  return [
    ...split(before, { from, to: place, lines: lines.slice(0, line) }),
    { from: place, to: place + 1, lines: lines.slice(line, line + 1) },
    ...split(before, { from: place + 1, to, lines: lines.slice(line + 1) }),
  ];
}

export function hunksOf(before: Lines, after: Lines): readonly Hunk[] {
  let start = 0;
  while (start < before.length && start < after.length && before[start] === after[start]) {
    start += 1;
  }
  let [to, end] = [before.length, after.length];
  while (to > start && end > start && before[to - 1] === after[end - 1])
    [to, end] = [to - 1, end - 1];
  const common = commonRuns(before.slice(start, to), after.slice(start, end));
  const hunks: Hunk[] = [];
  for (let run = common?.last; ; run = run.previous) {
    const [from, first] = run
      ? [start + run.to, start + run.start + run.to - run.from]
      : [start, start];
    if (from < to || first < end) hunks.push({ from, to, lines: after.slice(first, end) });
    if (!run) return hunks.toReversed().flatMap((hunk) => split(before, hunk));
    [to, end] = [start + run.from, start + run.start];
  }
}

/**
 * One of two texts with a single one of the changes that lead to the other. They differ only where a line has become two
 * different ones, so what stands there in the other text is the same line, however unlike it is.
 */
export function singleChanges(before: Lines, after: Lines): readonly Lines[] {
  const changes: Hunk[] = [];
  for (const hunk of hunksOf(before, after)) {
    const last = changes.at(-1);
    const isInstead = last?.to === hunk.from && last.lines.length === 0 && hunk.from === hunk.to;
    if (isInstead) changes.splice(-1, 1, { ...last, lines: hunk.lines });
    else changes.push(hunk);
  }
  return changes.map(({ from, to, lines }) => before.toSpliced(from, to - from, ...lines));
}

/** The lines that two texts have in common, in their order. */
export function commonLines(one: Lines, other: Lines): Lines {
  const changed = hunksOf(one, other);
  return one.filter((_, place) => !changed.some(({ from, to }) => from <= place && place < to));
}
