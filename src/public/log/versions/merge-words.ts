// Puts into one line what two have changed in it: "Ben brings the rice salad" and "Mia brings the salad" become
// "Mia brings the rice salad".

import { type Hunk, hunksOf, type Lines } from './changed-lines.js';

/** Each with the space before it. A box to tick is one word, and so is the indentation. */
const wordsOf = (line: string): Lines =>
  line
    .trimEnd()
    .replace(/^\s*/, '$& ')
    .match(/^\s+(?=\s)|\s*\[[ x]\]|\s*\S+/gi) ?? [];

interface Change extends Hunk {
  readonly isTick: boolean;
  /** It says more about the line, as "(blue and red)" does, and leaves all of it true. */
  readonly isRemark: boolean;
  readonly hasNumber: boolean;
}

const changesBetween = (before: Lines, after: Lines): readonly Change[] =>
  hunksOf(before, after).map(({ from, to, lines }) => {
    const words = [...before.slice(from, to), ...lines];
    const isTick = words.every((word) => /^\s*(?:\[[ x]\]|[\p{So}\uFE0F]+)$/iu.test(word));
    const isRemark = from === to && /^\s*\([^()]*\)$/.test(lines.join(''));
    const hasNumber = !isRemark && words.some((word) => /\p{N}/u.test(word));
    return { from, to, lines, isTick, isRemark, hasNumber };
  });

/** Whether two have done the same, or one of them has also written something beside the other's tick. */
const isIn = (one: Change, other: Change): boolean =>
  one.from === other.from &&
  one.to === other.to &&
  (one.lines.join('') === other.lines.join('') ||
    (one.isTick && one.lines.every((word) => other.lines.includes(word))));

/** Where two write at the same place, or one changes a number, both may mean the whole line. */
function fit(one: Change, other: Change): boolean {
  if (one.hasNumber || other.hasNumber) return false;
  if (one.to < other.from || other.to < one.from) return true;
  return (one.isTick && other.isRemark) || (one.isRemark && other.isTick);
}

const inOrder = (one: Change, other: Change): number =>
  one.from - other.from || one.to - other.to || Number(one.isTick) - Number(other.isTick);

/** Null where only a person can decide. */
export function mergeWords(before: string, one: string, other: string): string | null {
  const words = wordsOf(before);
  const [first = [], second = []] = [one, other].map((line) =>
    changesBetween(words, wordsOf(line)),
  );
  const theirs = second.filter((each) => !first.some((own) => isIn(each, own)));
  const ours = first.filter((each) => !theirs.some((own) => isIn(each, own)));
  if (ours.some((each) => theirs.some((own) => !fit(each, own)))) return null;
  const merged = [...words];
  for (const { from, to, lines } of [...ours, ...theirs].sort(inOrder).reverse())
    merged.splice(from, to - from, ...lines);
  return merged.join('').replace(/^(\s*) /, '$1');
}
