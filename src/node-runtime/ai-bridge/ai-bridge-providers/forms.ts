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
  read: ({ output_text: whole, output }) => ({
    text:
      textOf(whole) ||
      joinedText(objectsOf(output).flatMap(({ content }) => ofType(content, 'output_text'))),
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
  read: ({ content }) => ({
    text: joinedText(ofType(content, 'text')),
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
    const { parts } = fieldsOf(objectsOf(candidates)[0]?.content);
    return { text: joinedText(objectsOf(parts).filter(({ text }) => Boolean(text))) };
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
  read: ({ message }) => ({ text: textOf(fieldsOf(message).content) }),
};

export const chatCompletions: Form = {
  request: (question) => ({
    headers: bearer(question.key),
    body: { model: question.model, max_tokens: OUTPUT_TOKENS, messages: chatMessages(question) },
  }),
  read({ choices }) {
    const { content, tool_calls: calls } = fieldsOf(objectsOf(choices)[0]?.message);
    return {
      // Reasoning models answer with a list of parts, of which some are their thoughts.
      text: Array.isArray(content) ? joinedText(ofType(content, 'text')) : textOf(content),
      calls: objectsOf(calls).map((call) => functionCall(fieldsOf(call.function))),
    };
  },
};
