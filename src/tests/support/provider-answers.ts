// Whole answers in each of the providers' five forms, with the fields that nobody here reads.

export interface ToolCall {
  readonly name: string;
  readonly input: object;
}

const responses = (text: string, calls: readonly ToolCall[]) => ({
  id: 'request-1',
  object: 'response',
  created_at: 1,
  status: 'completed',
  model: 'model-1',
  output: [
    { type: 'reasoning', id: 'thought', summary: [{ type: 'summary_text', text: 'Hm.' }] },
    {
      type: 'message',
      id: 'message',
      role: 'assistant',
      status: 'completed',
      content: text
        .split('\n')
        .map((line) => ({ type: 'output_text', text: line, annotations: [] })),
    },
    ...calls.map(({ name, input }) => ({
      type: 'function_call',
      call_id: 'call',
      name,
      arguments: JSON.stringify(input),
    })),
  ],
  usage: { input_tokens: 3, output_tokens: 4, total_tokens: 7 },
});

const messages = (text: string, calls: readonly ToolCall[]) => ({
  id: 'request-1',
  type: 'message',
  role: 'assistant',
  model: 'model-1',
  content: [
    { type: 'thinking', thinking: 'Hm.', signature: 'signed' },
    ...text.split('\n').map((line) => ({ type: 'text', text: line, citations: null })),
    ...calls.map(({ name, input }) => ({ type: 'tool_use', id: 'call', name, input })),
  ],
  stop_reason: 'end_turn',
  usage: { input_tokens: 3, output_tokens: 4 },
});

const generateContent = (text: string) => ({
  candidates: [
    {
      content: {
        role: 'model',
        parts: [
          { thoughtSignature: 'signed' },
          ...text.split('\n').map((line) => ({ text: line })),
        ],
      },
    },
  ],
  usageMetadata: { totalTokenCount: 7 },
});

const ollamaChat = (text: string) => ({
  model: 'model-1',
  message: { role: 'assistant', content: text, thinking: 'Hm.' },
  done: true,
  done_reason: 'stop',
});

const chatCompletions = (text: string, calls: readonly ToolCall[]) => ({
  id: 'request-1',
  object: 'chat.completion',
  created: 1,
  model: 'model-1',
  choices: [
    {
      index: 0,
      finish_reason: 'stop',
      logprobs: null,
      message: {
        role: 'assistant',
        content: text,
        refusal: null,
        tool_calls: calls.map(({ name, input }) => ({
          id: 'call',
          type: 'function',
          function: { name, arguments: JSON.stringify(input) },
        })),
      },
    },
  ],
  usage: { prompt_tokens: 3, completion_tokens: 4, total_tokens: 7 },
});

/** Where a form has parts, each line of the text is one. */
export function answerTo(url: string, text: string, calls: readonly ToolCall[]): object {
  if (url.endsWith('/responses')) return responses(text, calls);
  if (url.endsWith('/messages')) return messages(text, calls);
  if (url.endsWith(':generateContent')) return generateContent(text);
  if (url.endsWith('/api/chat')) return ollamaChat(text);
  return chatCompletions(text, calls);
}
