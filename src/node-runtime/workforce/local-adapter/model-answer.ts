// The answer of a language model, with its citations checked. Nothing is added in the model's name.

import { is } from '../../../public/common/shapes.js';
import { cutText, oneLine, parseJson } from '../../../public/common/text.js';
import { BLOCKED_OUTPUT, isPlannerRequest, type ReasoningRequest } from '../reasoning.js';
import { planWithModel } from './model-plan.js';
import { fitPrompt } from './prompt.js';
import type { Completion, LanguageModel } from './runtime.js';
import { type Draft, isSpoken, longestAnswerTo } from './sources.js';

const ANSWER_TOKENS = 250;

const isReply = is.object({ cited: is.list(is.integer()), answer: is.text() });

const wholeSentences = (text: string): string => /^.*[.!?](?=\s|$)/s.exec(text)?.[0] ?? '';

/** A reply that was cut inside its answer keeps its citations and its finished sentences. */
function readReply({ text, isCut }: Completion) {
  const whole = parseJson(text) ?? parseJson(`${text}}`);
  if (isReply(whole)) return whole;
  // The cut may have fallen into an escape sequence.
  const closed = isCut && (parseJson(`${text}"}`) ?? parseJson(text.replace(/\\[^\\]*$/, '"}')));
  return isReply(closed) ? { ...closed, answer: wholeSentences(closed.answer) } : null;
}

function fitted(answer: string, request: ReasoningRequest): string {
  const text = isSpoken(request) ? oneLine(answer) : answer.trim();
  const beginning = cutText(text, longestAnswerTo(request));
  return beginning === text ? text : wholeSentences(beginning) || beginning;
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

  const { system, prompt, shown } = fitPrompt(request, model.countTokens);
  // The citations come first, so that they survive an answer that is cut.
  const schema = {
    type: 'object',
    properties: {
      cited: { type: 'array', items: { enum: shown.map((_, row) => row + 1) }, maxItems: 6 },
      answer: { type: 'string', minLength: 2 },
    },
  };
  const reply = readReply(
    await model.complete({ system, prompt, schema, maxTokens: ANSWER_TOKENS }),
  );
  const answer = fitted(reply?.answer ?? '', request);
  if (!reply || !/[\p{L}\p{N}]/u.test(answer)) return blocked;

  const cited = reply.cited.flatMap((row) => shown[row - 1] ?? []);
  const isVerified = cited.length > 0 && cited.length === reply.cited.length;
  const citationStatus = isVerified ? 'verified_indices' : 'professional_unverified';
  return { answer, model: model.name, cited, citationStatus };
}
