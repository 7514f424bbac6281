// Which outside AI providers a request names, and what each of them is asked to do.

import { fieldsOf, listOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';

const PROVIDER_WORDS = {
  openai: /\b(?:chatgpt|openai)\b/i,
  anthropic: /\b(?:claude|anthropic)\b/i,
  gemini: /\bgemini\b/i,
  xai: /\b(?:grok|xai)\b/i,
  perplexity: /\bperplexity\b/i,
  mistral: /\bmistral\b/i,
  deepseek: /\bdeepseek\b/i,
  openrouter: /\bopenrouter\b/i,
  ollama: /\bollama\b/i,
};

interface ProviderAssignment {
  readonly provider: string;
  readonly scope: string;
  readonly prompt: string;
  readonly purpose: 'review' | 'document' | 'general';
}

export const spokenProviderMentions = (request: string): string[] =>
  Object.entries(PROVIDER_WORDS)
    .filter(([, words]) => words.test(request))
    .map(([provider]) => provider);

/** Providers' names that people, boats and stars have as well. */
const ALSO_OTHERS = 'claude|gemini|mistral|grok|perplexity';
const PRODUCTS = 'chatgpt|openai|anthropic|xai|deepseek|openrouter|ollama';
/**
 * "Ask Claude for a draft", "Have Gemini and Mistral compare the offers", "Draft a letter with ChatGPT". A
 * policy "on using ChatGPT" only speaks of it.
 */
const AS_A_HELPER = new RegExp(
  `(?<!\\b(?:about|for|of|on) )\\b(?:(?:ask|have|let|get|use|using|consult|coordinate|via|through)[\\s,]+(?:${ALSO_OTHERS}|${PRODUCTS})|` +
    `(?:by|from|tell|want|with)[\\s,]+(?:${PRODUCTS}))\\b`,
  'i',
);
/** "ChatGPT, draft a letter", "Claude and ChatGPT: this contract". */
const ADDRESSED = new RegExp(
  `^\\W*(?:(?:hey|vesk|please)\\W+)*(?:(?:${ALSO_OTHERS})\\W+(?:and\\W+)?)*(?:${PRODUCTS})\\b`,
  'i',
);

/**
 * Whether a request that holds a provider's name may only speak of it, as in "Draft a policy on ChatGPT",
 * or of somebody else who is called so, as in "What has Claude promised for the party?".
 */
export const mayOnlySpeakOf = (request: string): boolean =>
  !AS_A_HELPER.test(request) && !ADDRESSED.test(request);

export const asksProviders = (request: string): boolean =>
  spokenProviderMentions(request).length > 0 && !mayOnlySpeakOf(request);

/** Whether any of the providers that a request names is connected. */
export function isAnyConnected(request: string, connections: unknown): boolean {
  const named: readonly unknown[] = spokenProviderMentions(request);
  return listOf(fieldsOf(connections).connected).some((entry) =>
    named.includes(fieldsOf(entry).provider),
  );
}

function purposeOf(provider: string, request: string): ProviderAssignment['purpose'] {
  if (provider === 'anthropic' && /\b(?:legal|contract|review)\b/i.test(request)) return 'review';
  return /\b(?:document|draft|proposal)\b/i.test(request) ? 'document' : 'general';
}

/**
 * A spoken request doesn't say whether it means the personal or the organization's connection. A
 * provider that has both is refused, since choosing one would be a guess.
 */
export function assignmentsFor(prompt: string, connections: unknown): ProviderAssignment[] {
  const connected = listOf(fieldsOf(connections).connected).map(fieldsOf);
  return spokenProviderMentions(prompt).map((provider) => {
    const [connection, another] = connected.filter((entry) => entry.provider === provider);
    if (!connection || another) {
      throw new Error(
        `VESK needs exactly one authorized ${provider} connection. Choose or remove ambiguous connections in Worktools → Universal AI Bridge.`,
      );
    }
    const scope = textOf(connection.scope);
    return { provider, scope, prompt, purpose: purposeOf(provider, prompt) };
  });
}

export function consentQuestion(
  assignments: readonly ProviderAssignment[],
  connections: unknown,
): string {
  const recipients = assignments.map(({ provider, scope }) => `${provider} (${scope})`).join(', ');
  // Ollama has some of its models answered elsewhere.
  const connected = listOf(fieldsOf(connections).connected).map(fieldsOf);
  const isHere = (id: string): boolean =>
    connected.some((each) => each.provider === id && each.requiresExternalApproval === false);
  const outside = assignments.map(({ provider }) => provider).filter((id) => !isHere(id));
  return `VESK will share only this instruction and the name of the organization with ${recipients}. External services ${outside.join(', ') || 'none'} may process it under their own terms. No AI actions or Corra approval will occur automatically. Continue?`;
}
