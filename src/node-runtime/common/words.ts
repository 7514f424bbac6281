// Splits text into words, also where its script puts no blanks between them.

/** Scripts that put no blanks between their words. */
const UNSPACED =
  /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}]/u;

export const isUnspaced = (text: string): boolean => UNSPACED.test(text);

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' });

/** The words of a run of letters and digits. */
export const wordsIn = (run: string): string[] =>
  isUnspaced(run) ? Array.from(segmenter.segment(run), ({ segment }) => segment) : [run];
