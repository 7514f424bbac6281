// The five formats in which providers take requests and give answers. A reader accepts any JSON
// value; a part that is missing or has the wrong type counts as absent.

import { type Fields, fieldsOf, listOf } from '../../../public/common/fields.js';
import { parseJson, textOf } from '../../../public/common/text.js';
import { PROPOSAL_TOOLS, TOOL_PARAMETERS } from './proposals.js';

const OUTPUT_TOKENS = 1300;

export interface Question {
  readonly model: string;
  readonly key: string;
  readonly instruction: string;
  readonly prompt: string;
  readonly withTools: boolean;
}

export interface Form {
  request(question: Question): {
    readonly headers: Readonly<Record<string, string>>;
    readonly body: Fields;
  };
  read(answer: Fields): {
    readonly text: string;
    /** Whether the provider stopped before the answer's end, at its length limit for instance. */
    readonly isCutOff: boolean;
    readonly calls?: readonly { readonly name: unknown; readonly arguments: unknown }[];
  };
}

const bearer = (key: string) => ({ authorization: `Bearer ${key}` });

const chatMessages = ({ instruction, prompt }: Question) => [
  { role: 'system', content: instruction },
  { role: 'user', content: prompt },
];

const objectsOf = (list: unknown): Fields[] => listOf(list).map(fieldsOf);

const ofType = (list: unknown, type: string): Fields[] =>
  objectsOf(list).filter((part) => part.type === type);

const joinedText = (parts: readonly Fields[]): string =>
  parts.map(({ text }) => textOf(text)).join('\n');

const functionCall = ({ name, arguments: text }: Fields) => ({
  name,
  arguments: parseJson(textOf(text)),
});

/** The providers' words for an answer that is not whole. Everything else counts as its end. */
const EARLY_ENDS = new Set([
  'incomplete',
  'max_tokens',
  'model_context_window_exceeded',
  'length',
  'content_filter',
  'safety',
  'recitation',
  'blocklist',
  'prohibited_content',
  'spii',
  'language',
  'refusal',
  'other',
]);

const isEarlyEnd = (reason: unknown): boolean => EARLY_ENDS.has(textOf(reason).toLowerCase());

export const responses: Form = {
  request: ({ model, key, instruction, prompt, withTools }) => ({
    headers: bearer(key),
    body: {
      model,
      instructions: instruction,
      input: prompt,
      max_output_tokens: OUTPUT_TOKENS,
      store: false,
      ...(withTools && {
        tools: PROPOSAL_TOOLS.map(({ name, description }) => ({
          type: 'function',
          name,
          description,
          parameters: TOOL_PARAMETERS,
          strict: true,
        })),
        tool_choice: 'auto',
      }),
    },
  }),
  read: ({ output_text: whole, output, status }) => ({
    text:
      textOf(whole) ||
      joinedText(objectsOf(output).flatMap(({ content }) => ofType(content, 'output_text'))),
    isCutOff: isEarlyEnd(status),
    calls: ofType(output, 'function_call').map(functionCall),
  }),
};

export const messages: Form = {
  request: ({ model, key, instruction, prompt, withTools }) => ({
    headers: { 'x-api-key': key, 'anthropic-version': '2023-06-01' },
    body: {
      model,
      max_tokens: OUTPUT_TOKENS,
      system: instruction,
      messages: [{ role: 'user', content: prompt }],
      ...(withTools && {
        tools: PROPOSAL_TOOLS.map(({ name, description }) => ({
          name,
          description,
          input_schema: TOOL_PARAMETERS,
        })),
      }),
    },
  }),
  read: ({ content, stop_reason: reason }) => ({
    text: joinedText(ofType(content, 'text')),
    isCutOff: isEarlyEnd(reason),
    calls: ofType(content, 'tool_use').map(({ name, input }) => ({ name, arguments: input })),
  }),
};

export const generateContent: Form = {
  request: ({ key, instruction, prompt }) => ({
    headers: { 'x-goog-api-key': key },
    body: {
      systemInstruction: { parts: [{ text: instruction }] },
      contents: [{ role: 'user', parts: [{ text: prompt }] }],
      generationConfig: { maxOutputTokens: OUTPUT_TOKENS },
    },
  }),
  read({ candidates }) {
    const { content, finishReason } = fieldsOf(objectsOf(candidates)[0]);
    const { parts } = fieldsOf(content);
    return {
      text: joinedText(objectsOf(parts).filter(({ text }) => Boolean(text))),
      isCutOff: isEarlyEnd(finishReason),
    };
  },
};

export const ollamaChat: Form = {
  request: (question) => ({
    headers: {},
    body: {
      model: question.model,
      stream: false,
      messages: chatMessages(question),
      options: { num_predict: OUTPUT_TOKENS },
    },
  }),
  read: ({ message, done_reason: reason }) => ({
    text: textOf(fieldsOf(message).content),
    isCutOff: isEarlyEnd(reason),
  }),
};

export const chatCompletions: Form = {
  request: (question) => ({
    headers: bearer(question.key),
    body: { model: question.model, max_tokens: OUTPUT_TOKENS, messages: chatMessages(question) },
  }),
  read({ choices }) {
    const { message, finish_reason: reason } = fieldsOf(objectsOf(choices)[0]);
    const { content, tool_calls: calls } = fieldsOf(message);
    return {
      // Reasoning models answer with a list of parts, of which some are their thoughts.
      text: Array.isArray(content) ? joinedText(ofType(content, 'text')) : textOf(content),
      isCutOff: isEarlyEnd(reason),
      calls: objectsOf(calls).map((call) => functionCall(fieldsOf(call.function))),
    };
  },
};
