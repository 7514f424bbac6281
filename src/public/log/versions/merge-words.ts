// Puts into one line what two have changed in it: "Face paint ✓" and "Face paint (blue and red)" become "Face paint (blue
// and red) ✓".

import { type Hunk, hunksOf, type Lines } from './changed-lines.js';

/** Each with the space before it. A box to tick is one word. */
const wordsOf = (line: string): Lines => ` ${line.trimEnd()}`.match(/\s*\[[ x]\]|\s*\S+/gi) ?? [];

interface Change extends Hunk {
  readonly hasNumber: boolean;
  /** A tick or another such sign is about the line. It stands at one end of that, whatever else comes there. */
  readonly isTick: boolean;
}

const changesBetween = (before: Lines, after: Lines): readonly Change[] =>
  hunksOf(before, after).map(({ from, to, lines }) => {
    const words = [...before.slice(from, to), ...lines];
    const hasNumber = words.some((word) => /\p{N}/u.test(word));
    const isTick = words.every((word) => /^\s*(?:\[[ x]\]|[\p{So}\uFE0F]+)$/iu.test(word));
    return { from, to, lines, hasNumber, isTick };
  });

/** Whether two have done the same, or one of them has also written something beside the other's tick. */
const isIn = (one: Change, other: Change): boolean =>
  one.from === other.from &&
  one.to === other.to &&
  (one.lines.join('') === other.lines.join('') ||
    (one.isTick && one.lines.every((word) => other.lines.includes(word))));

/** Who changes a number, a date or a time means it with what stands around it, so only a tick can join that. */
function fit(one: Change, other: Change): boolean {
  if (!one.isTick && !other.isTick)
    return !one.hasNumber && !other.hasNumber && (one.to < other.from || other.to < one.from);
  const [tick, { from, to }] = one.isTick ? [one, other] : [other, one];
  return (
    to < tick.from || tick.to < from || (from === to && (from === tick.from || from === tick.to))
  );
}

const inOrder = (one: Change, other: Change): number =>
  one.from - other.from ||
  one.to - other.to ||
  Number(other.isTick === (one.from === 0)) - Number(one.isTick === (one.from === 0));

/** Null where both have changed the same words, or some next to each other, which only a person can decide. */
export function mergeWords(before: string, one: string, other: string): string | null {
  const words = wordsOf(before);
  const [first, second] = [one, other].map((line) => changesBetween(words, wordsOf(line)));
  const theirs = (second ?? []).filter((each) => !first?.some((own) => isIn(each, own)));
  const ours = (first ?? []).filter((each) => !theirs.some((other) => isIn(each, other)));
  if (ours.some((each) => theirs.some((other) => !fit(each, other)))) return null;
  const merged = [...words];
  for (const { from, to, lines } of [...ours, ...theirs].sort(inOrder).reverse())
    merged.splice(from, to - from, ...lines);
  return merged.join('').slice(1);
}
