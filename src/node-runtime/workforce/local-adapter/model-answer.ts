// The answer of a language model, with what it rests on. Nothing is added in the model's name, and a
// question gets no answer that its sources don't bear out.

import { cutText, oneLine } from '../../../public/common/text.js';
import { endedEarly, fitText } from '../cut-marks.js';
import { BLOCKED_OUTPUT, isPlannerRequest, type ReasoningRequest } from '../reasoning.js';
import { planWithModel } from './model-plan.js';
import { type Order, readOrder } from './order.js';
import { bestPassages } from './passages.js';
import { fitPrompt, UNANSWERED } from './prompt.js';
import { answerInsteadOfModel, quoteBlocks } from './quoted-answer.js';
import type { Completion, LanguageModel } from './runtime.js';
import { type Draft, isSpoken, longestAnswerTo, type Source, taughtSources } from './sources.js';
import { passagesBehind, sourcesOfDraft, supportersOf, unfoundedFacts } from './support.js';
import { askedTerms } from './terms.js';

const ANSWER_TOKENS = 250;
const MOST_NAMED_FACTS = 8;

/** An opening such as "Based on the notes, we open at 9.", which the answer does without. */
const FRAME = /^(?:based on|according to) the notes(?: provided)?, *(\p{L})/iu;

/** A small model may repeat the end of its prompt instead of, or beside, what it was to write. */
const withoutOrdersOf = (prompted: readonly string[], text: string): string =>
  text
    .split('\n')
    .filter((line) => line.trim() === '' || !prompted.includes(line.trim()))
    .join('\n');

function readText({ text, isCut }: Completion, request: ReasoningRequest): string {
  const plain = text.trim().replace(FRAME, (_, letter: string) => letter.toUpperCase());
  const written = isSpoken(request) ? oneLine(plain) : plain;
  return fitText(isCut ? endedEarly(written) : written, longestAnswerTo(request));
}

/**
 * A true sentence is no answer when another source has what was asked: "Biographies have at most 60
 * words" to "Who approves a purchase of more than $60?"
 */
function isBesideThePoint(
  task: string,
  cited: readonly Source[],
  sources: readonly Source[],
): boolean {
  const fitting = bestPassages(sources, [...askedTerms(task).keys()]);
  return fitting.length > 0 && !fitting.some(({ source }) => cited.includes(source));
}

function answerToQuestion(
  answer: string,
  request: ReasoningRequest,
  { task }: Order,
  sources: readonly Source[],
): Omit<Draft, 'model'> | null {
  // A model that begins by repeating the question has found no answer.
  const isNone = answer.includes(UNANSWERED) || answer.startsWith(task);
  const cited = isNone ? [] : supportersOf(answer, task, sources);
  if (cited.length === 0 || isBesideThePoint(task, cited, sources)) return null;
  const passages = passagesBehind(answer, task, cited);
  const asked = askedTerms(`${answer} ${task}`);
  const text = (): string =>
    [answer, ...quoteBlocks(passages, asked, isSpoken(request))].join('\n\n');
  while (text().length > longestAnswerTo(request)) passages.pop();
  return { answer: text(), cited, citationStatus: 'verified_indices' };
}

/** A draft may use words of its own, but no facts. Those that it made up are named under it. */
function checkedDraft(
  draft: string,
  request: ReasoningRequest,
  { task, material }: Order,
): Omit<Draft, 'model'> {
  const sources = [...taughtSources(request), ...request.legalStandards];
  const { organizationName, roleInstructions = '', requester } = request;
  const given = [
    task,
    material,
    organizationName,
    roleInstructions,
    JSON.stringify(requester ?? {}),
  ];
  const texts = sources.map(({ title, content }) => `${title}\n${content}`);
  const unfounded = unfoundedFacts(draft, [...given, ...texts].join('\n'));
  const cited = sourcesOfDraft(draft, `${task}\n${material}`, sources);
  if (unfounded.length === 0) {
    const citationStatus = cited.length > 0 ? 'verified_indices' : 'professional_unverified';
    return { answer: draft, cited, citationStatus };
  }
  const named = unfounded.slice(0, MOST_NAMED_FACTS).map((fact) => cutText(fact, 30));
  const more = unfounded.length > named.length ? ' and more' : '';
  const note = `To check, since neither the task nor a source has it: ${named.join(', ')}${more}.`;
  const text = fitText(draft, longestAnswerTo(request) - note.length - 2);
  return { answer: `${text}\n\n${note}`, cited, citationStatus: 'professional_unverified' };
}

export async function answerWithModel(
  request: ReasoningRequest,
  model: LanguageModel,
): Promise<Draft> {
  const blocked = {
    answer: 'The language model gave no usable answer.',
    model: model.name,
    cited: [],
    citationStatus: BLOCKED_OUTPUT,
  };
  if (isPlannerRequest(request)) {
    const answer = await planWithModel(request.question, model);
    return answer ? { ...blocked, answer, citationStatus: 'professional_unverified' } : blocked;
  }

  const order = readOrder(request);
  const { system, prompt, shown, orders } = fitPrompt(request, order, model.countTokens);
  const completion = await model.complete({ system, prompt, maxTokens: ANSWER_TOKENS });
  if (order.kind === 'question') {
    const answer = answerToQuestion(readText(completion, request), request, order, shown);
    return answer ? { ...answer, model: model.name } : answerInsteadOfModel(request);
  }
  const written = { ...completion, text: withoutOrdersOf(orders, completion.text) };
  const draft = readText(written, request);
  if (!/[\p{L}\p{N}]/u.test(draft)) return blocked;
  return { ...checkedDraft(draft, request, order), model: model.name };
}
