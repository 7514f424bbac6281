// Where each provider that can be connected answers, and in which form.

import type { ProviderId } from '../../../public/ai-bridge/provider-table.js';
import { refusal } from '../../common/refusal.js';
import { type Environment, readSetting, type SettingName } from '../../common/settings.js';
import {
  chatCompletions,
  type Form,
  generateContent,
  messages,
  ollamaChat,
  responses,
} from './forms.js';

const LOCAL_HOST = '127.0.0.1:11434';
const HOST_AND_PORT = /^(?:[\w.-]+|\[[\da-f:.]+\])(?::\d{1,5})?$/i;

export interface Endpoint {
  readonly form: Form;
  readonly host: Extract<SettingName, `WOVENT_AI_HOST_${string}`> | typeof LOCAL_HOST;
  readonly path: string;
  /** Whether it is offered the proposal tools. */
  readonly tools?: true;
}

export const ENDPOINTS: Readonly<Partial<Record<ProviderId, Endpoint>>> = {
  openai: { form: responses, host: 'WOVENT_AI_HOST_OPENAI', path: '/v1/responses', tools: true },
  anthropic: {
    form: messages,
    host: 'WOVENT_AI_HOST_ANTHROPIC',
    path: '/v1/messages',
    tools: true,
  },
  gemini: {
    form: generateContent,
    host: 'WOVENT_AI_HOST_GEMINI',
    path: '/v1beta/models/{model}:generateContent',
  },
  xai: { form: chatCompletions, host: 'WOVENT_AI_HOST_XAI', path: '/v1/chat/completions' },
  perplexity: { form: responses, host: 'WOVENT_AI_HOST_PERPLEXITY', path: '/v1/responses' },
  mistral: { form: chatCompletions, host: 'WOVENT_AI_HOST_MISTRAL', path: '/v1/chat/completions' },
  deepseek: { form: chatCompletions, host: 'WOVENT_AI_HOST_DEEPSEEK', path: '/chat/completions' },
  ollama: { form: ollamaChat, host: LOCAL_HOST, path: '/api/chat' },
  openrouter: {
    form: chatCompletions,
    host: 'WOVENT_AI_HOST_OPENROUTER',
    path: '/api/v1/chat/completions',
  },
};

function originOf({ host }: Endpoint, environment: Environment | undefined): string {
  if (host === LOCAL_HOST) return `http://${host}`;
  const name = readSetting(host, environment);
  // Read as an address, "https://proxy" would send the credential to a host called "https".
  if (!HOST_AND_PORT.test(name)) throw refusal(502, `${host} must be a host with an optional port`);
  return `https://${name}`;
}

export function urlOf(endpoint: Endpoint, model: string, environment?: Environment): string {
  const name = encodeURIComponent(model.replace(/^models\//, ''));
  return originOf(endpoint, environment) + endpoint.path.replace('{model}', name);
}
