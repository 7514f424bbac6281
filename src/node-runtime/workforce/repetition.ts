// Recognizes an answer that only repeats what it was given. It compares letters and not words,
// since not every script puts spaces between words.

/** Long enough that two texts on one subject share few such runs by chance. */
const RUN_LENGTH = 12;
/**
 * Even a review that quotes every sentence of its draft before judging it repeats less than this.
 */
const MOST_REPEATED = 0.5;

const lettersOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

function runsOf(text: string): string[] {
  const letters = lettersOf(text);
  const count = Math.max(1, letters.length - RUN_LENGTH + 1);
  return Array.from({ length: count }, (_, start) => letters.slice(start, start + RUN_LENGTH));
}

/** False when nothing was given. */
export function mostlyRepeats(answer: string, given: string): boolean {
  if (lettersOf(given) === '') return false;
  const known = new Set(runsOf(given));
  const runs = runsOf(answer);
  return runs.filter((run) => known.has(run)).length > runs.length * MOST_REPEATED;
}
