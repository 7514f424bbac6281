// The answer without a language model: the passages that match best, word for word. It says what it
// could not find, and pretends neither to review nor to plan.

import { cutText } from '../../../public/common/text.js';
import { BLOCKED_OUTPUT, isPlannerRequest, type ReasoningRequest } from '../reasoning.js';
import { readTaskText } from '../task-text.js';
import { bestPassages, type Passage } from './passages.js';
import { type Draft, longestAnswerTo, oneLine, taughtSources } from './sources.js';
import { askedTerms, stemsOf } from './terms.js';

/** The `citationStatus` of an answer that is quotes and nothing else. */
export const QUOTED = 'quoted_sources_no_model';
const MODEL = 'Wovent quotation (no language model)';
const LONGEST_QUOTE = 600;
const LONGEST_TITLE = 100;
const MOST_MISSING_WORDS = 8;

const NO_MODEL = 'No language model is set up, so I can only quote what I was taught.';

const shortened = (text: string, length: number): string =>
  text.length <= length ? text : `${cutText(text, length - 2).replace(/\s+\S*$/, '')} …`;

/** A passage without punctuation can be a whole lesson; its quote starts near what was asked. */
function quoteOf({ text }: Passage, asked: ReadonlyMap<string, string>): string {
  if (text.length <= LONGEST_QUOTE) return text;
  const words = text.split(' ');
  const first = words.findIndex((word) => [...stemsOf(word)].some((stem) => asked.has(stem)));
  const start = Math.max(0, first - 12);
  return shortened(`${start > 0 ? '… ' : ''}${words.slice(start).join(' ')}`, LONGEST_QUOTE);
}

function answerText(passages: readonly Passage[], asked: ReadonlyMap<string, string>): string {
  if (passages.length === 0) return `${NO_MODEL}\n\nNothing of it matches this question.`;
  const sources = [...new Set(passages.map(({ source }) => source))];
  const blocks = sources.map((source) => {
    const own = passages.filter((passage) => passage.source === source);
    const title = shortened(oneLine(source.title), LONGEST_TITLE) || 'Untitled';
    return [`${title}:`, ...own.map((passage) => `“${quoteOf(passage, asked)}”`)].join('\n');
  });
  const quoted = stemsOf(blocks.join(' '));
  const missing = [...asked].filter(([stem]) => !quoted.has(stem)).map(([, word]) => word);
  const named = missing.slice(0, MOST_MISSING_WORDS).map((word) => cutText(word, 30));
  const more = missing.length > named.length ? ' and more' : '';
  const gaps = named.length > 0 ? [`Not mentioned there: ${named.join(', ')}${more}.`] : [];
  return [NO_MODEL, ...blocks, ...gaps].join('\n\n');
}

export function answerByQuoting(request: ReasoningRequest): Draft {
  const unquoted = { model: MODEL, cited: [] };
  if (isPlannerRequest(request)) {
    const answer = 'Planning needs a language model, and none is set up.';
    return { ...unquoted, answer, citationStatus: QUOTED };
  }
  const { form, assignment } = readTaskText(request.question);
  if (form === 'review') {
    const answer = 'Judging a draft needs a language model, and none is set up.';
    return { ...unquoted, answer, citationStatus: BLOCKED_OUTPUT };
  }
  const asked = askedTerms(assignment);
  const passages = bestPassages(taughtSources(request), [...asked.keys()]);
  while (answerText(passages, asked).length > longestAnswerTo(request)) passages.pop();
  return {
    answer: answerText(passages, asked),
    model: MODEL,
    cited: passages.map(({ source }) => source),
    citationStatus: QUOTED,
  };
}
