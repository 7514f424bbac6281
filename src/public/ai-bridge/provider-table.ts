// The node runs this module too.

// The outside AI providers that an organization can connect, as node and page both know them.

import { deepFreeze } from '../common/frozen.js';

const NOTES = {
  'api-key': 'Provider developer/API credentials are separate from consumer chat subscriptions.',
  local: 'Uses only 127.0.0.1:11434; no remote endpoint may be configured.',
  'enterprise-oauth-required':
    'Requires Microsoft 365 Copilot license and approved delegated OAuth app; not an API-key connector.',
} as const;

const ROWS = [
  ['openai', 'ChatGPT / OpenAI', 'api-key'],
  ['anthropic', 'Claude / Anthropic', 'api-key'],
  ['gemini', 'Gemini / Google', 'api-key'],
  ['copilot', 'Microsoft 365 Copilot', 'enterprise-oauth-required'],
  ['xai', 'Grok / xAI', 'api-key'],
  ['perplexity', 'Perplexity', 'api-key'],
  ['mistral', 'Mistral AI', 'api-key'],
  ['deepseek', 'DeepSeek', 'api-key'],
  ['ollama', 'Ollama (this computer)', 'local'],
  ['openrouter', 'OpenRouter', 'api-key'],
] as const;

export type ProviderId = (typeof ROWS)[number][0];

export const UNIVERSAL_AI_PROVIDERS = deepFreeze(
  ROWS.map(([id, label, authMode]) => ({
    id,
    label,
    authMode,
    available: authMode !== 'enterprise-oauth-required',
    note: NOTES[authMode],
  })),
);

export type Provider = (typeof UNIVERSAL_AI_PROVIDERS)[number];

export const providerById = (id: unknown): Provider | null =>
  UNIVERSAL_AI_PROVIDERS.find((provider) => provider.id === id) ?? null;

/** Ollama passes on what such a model is asked, as in "gpt-oss:120b-cloud", to the computers of its maker. */
export const isCloudModel = (model: string): boolean => /[:-]cloud$/i.test(model);

/** Whether a provider runs on the node's own machine, so that nothing sent to it (or to this model of it) leaves. */
export const isLocalProvider = (id: unknown, model = ''): boolean =>
  providerById(id)?.authMode === 'local' && !isCloudModel(model);
