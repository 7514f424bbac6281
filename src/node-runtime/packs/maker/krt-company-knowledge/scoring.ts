// How well a passage of the corpus answers a question.

import { isUnspaced, wordsIn } from '../../../common/words.js';

const STOP_WORDS = new Set(
  `the and for what with from are can does you our this that about have company please give show
  into which your tell documentation documents document organization krt vesk wovent`.split(/\s+/),
);
const MOST_TOKENS = 18;
const TITLE_POINTS = 7;
const MOST_OCCURRENCES = 4;
const PHRASE_POINTS = 10;
const SHORTEST_PHRASE = 9;

interface Passage {
  readonly title: string;
  readonly content: string;
}

function occurrences(text: string, token: string): number {
  let count = 0;
  for (let from = 0; count < MOST_OCCURRENCES; count += 1) {
    const found = text.indexOf(token, from);
    if (found < 0) break;
    from = found + token.length;
  }
  return count;
}

/** The words of a run of letters that are long enough to say something. */
const wordsOf = (run: string): string[] =>
  wordsIn(run).filter(({ length }) => length >= (isUnspaced(run) ? 2 : 3));

/** Reads the question once, for any number of passages. */
export function scorerFor(question: string): (passage: Passage) => number {
  const runs = question.toLowerCase().match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}_-]*/gu) ?? [];
  const tokens = [...new Set(runs.flatMap(wordsOf))]
    .filter((token) => !STOP_WORDS.has(token))
    .slice(0, MOST_TOKENS);
  const phrase = tokens.join(' ');
  return (passage) => {
    const title = passage.title.toLowerCase();
    const content = passage.content.toLowerCase();
    let score = 0;
    let hasEveryToken = true;
    for (const token of tokens) {
      const count = occurrences(content, token);
      hasEveryToken &&= count > 0;
      score += count + (title.includes(token) ? TITLE_POINTS : 0);
    }
    const hasPhrase = hasEveryToken && phrase.length >= SHORTEST_PHRASE && content.includes(phrase);
    return score + (hasPhrase ? PHRASE_POINTS : 0);
  };
}

/** Whole sentences, but for those that are longer than the limit. */
const PIECE = /.{1,200}?(?:[.!?]+(?=\s)|[。！？\n]|$)|.{1,200}(?=\s)|.{1,200}/gsu;

/** The part of a text that answers a question best, cut to a length at the ends of its sentences. */
export function bestPart(text: string, question: string, length: number): string {
  if (text.length <= length) return text;
  const scoreOf = scorerFor(question);
  const pieces = text.match(PIECE) ?? [];
  let best = { part: '', score: -1 };
  for (const first of pieces.keys()) {
    let part = '';
    for (const piece of pieces.slice(first)) {
      if (part.length + piece.length > length) break;
      part += piece;
    }
    const score = scoreOf({ title: '', content: part });
    if (score > best.score) best = { part, score };
  }
  return best.part.trim();
}

export const scoreKRTChunk = (question: string, entry: Passage): number =>
  scorerFor(question)(entry);
