// How well a passage of the corpus answers a question.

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

/** Reads the question once, for any number of passages. */
export function scorerFor(question: string): (passage: Passage) => number {
  const tokens = [...new Set(question.toLowerCase().match(/[a-z\d][\w-]{2,}/g))]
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

export const scoreKRTChunk = (question: string, entry: Passage): number =>
  scorerFor(question)(entry);
