// What a member asks the providers to do, and what comes back from each.

import {
  type BridgeWorkReceipt,
  ConnectionScope,
  Purpose,
} from '../../../public/ai-bridge/bridge-answers.js';
import { type Infer, is } from '../../../public/common/shapes.js';
import { demand, refusal } from '../../common/refusal.js';

export const said = (text: string): string => `VESK_COORDINATION: ${text}`;

/** As VESK names them aloud. */
export const PROVIDER_LABELS = {
  openai: 'ChatGPT',
  anthropic: 'Claude',
  gemini: 'Gemini',
  xai: 'Grok',
  perplexity: 'Perplexity',
  mistral: 'Mistral',
  deepseek: 'DeepSeek',
  openrouter: 'OpenRouter',
  ollama: 'local Ollama',
} as const;

const Order = is.exact({
  assignments: is.list(is.anything, { min: 1, max: 3 }),
  corraDraftRequested: is.boolean,
  consentToExternalTransfer: is.oneOf(true),
});
const AssignmentFields = is.exact({
  provider: is.anything,
  scope: is.anything,
  purpose: is.anything,
  prompt: is.anything,
});
const Assignment = is.object({
  provider: is.oneOf(...(Object.keys(PROVIDER_LABELS) as (keyof typeof PROVIDER_LABELS)[])),
  scope: ConnectionScope,
  purpose: Purpose,
  prompt: is.text({ max: 1800 }),
});
export type Assignment = Infer<typeof Assignment>;

export function readOrder(body: unknown) {
  const order = demand(
    Order,
    body,
    400,
    said('One to three explicitly consented AI assignments required'),
  );
  const invalid = said('Invalid or duplicated provider assignment');
  const assignments: Assignment[] = [];
  for (const item of order.assignments) {
    demand(AssignmentFields, item, 400, said('Invalid AI assignment'));
    const { provider, scope, purpose, prompt } = demand(Assignment, item, 400, invalid);
    const isRepeated = assignments.some(
      (each) => each.provider === provider && each.scope === scope,
    );
    if (isRepeated || prompt.trim().length < 10) throw refusal(400, invalid);
    assignments.push({ provider, scope, prompt: prompt.trim(), purpose });
  }
  return { assignments, corraDraftRequested: order.corraDraftRequested };
}

export function resultOf(
  { provider, scope, purpose }: Assignment,
  receipt: BridgeWorkReceipt,
  member: { readonly organizationId: string; readonly userId: string },
) {
  const Expected = is.object({
    organizationId: is.oneOf(member.organizationId),
    requestedBy: is.oneOf(member.userId),
    provider: is.oneOf(provider),
    scope: is.oneOf(scope),
    externalActionExecuted: is.oneOf(false),
    requiresHumanReview: is.oneOf(true),
  });
  demand(Expected, receipt, 502, said('Bridge returned a foreign or unreviewed result'));
  const { model, text, textIsCutOff, proposals, receiptId, outputSha256 } = receipt;
  return {
    provider,
    label: PROVIDER_LABELS[provider],
    scope,
    model,
    purpose,
    text,
    textIsCutOff,
    proposals,
    receiptId,
    outputSha256,
    requiresHumanReview: true,
    externalActionExecuted: false,
  };
}

export type ProviderResult = ReturnType<typeof resultOf>;
