// Chooses, once at start-up, where AI employees think: with the model on this machine, or with one
// service that the owner approved. A service that is set up wrongly stops the node; it never falls back.

import type { Fetch } from '../../common/outgoing-json.js';
import { refusal } from '../../common/refusal.js';
import { type Environment, readSetting } from '../../common/settings.js';
import type { ReasoningModel } from '../../workforce/reasoning.js';
import {
  createOpenAICompatibleTELKProvider,
  createTELKReasoningRouter,
} from './reasoning-router.js';

const PROVIDER_ID = 'owner-approved-professional';

interface ModelRoute {
  readonly infer: ReasoningModel;
  status(): Readonly<Record<string, unknown>>;
}

function localRoute(localModel: ReasoningModel | undefined): ModelRoute {
  if (typeof localModel !== 'function') throw new Error('TELK local model adapter required');
  return {
    infer: localModel,
    status: () => ({
      mode: 'legacy-local-development',
      qualifiedProfessionalModel: false,
      crossPlatformProviderAvailable: false,
      windowsPathRequiredByLegacy: true,
    }),
  };
}

function serviceRoute(env: Environment, fetch: Fetch | undefined): ModelRoute {
  const endpoint = readSetting('TELK_MODEL_ENDPOINT', env);
  const model = readSetting('TELK_MODEL_NAME', env);
  const apiKey = readSetting('TELK_MODEL_API_KEY', env);
  if (!endpoint || !model || !readSetting('TELK_MODEL_OWNER_APPROVED', env)) {
    throw refusal(
      400,
      'TELK professional service requires explicit owner-approved model configuration',
    );
  }
  // The provider refuses what is no URL, without printing a text that may hold a password.
  if (!apiKey && URL.canParse(endpoint) && new URL(endpoint).protocol === 'https:') {
    throw refusal(400, 'Authenticated HTTPS inference requires a deployed service secret');
  }
  const router = createTELKReasoningRouter({
    providers: [
      createOpenAICompatibleTELKProvider({ id: PROVIDER_ID, endpoint, model, apiKey, fetch }),
    ],
    maxConcurrent: 4,
    requiredProvider: PROVIDER_ID,
  });
  return {
    infer: router.infer,
    status: () => ({
      mode: 'professional-service',
      provider: PROVIDER_ID,
      configured: true,
      qualifiedProfessionalModel: false,
      capabilityValidationOutstanding: true,
      ...router.status(),
    }),
  };
}

export const createConfiguredTELKReasoning = ({
  env = process.env,
  localModel,
  fetch,
}: {
  readonly env?: Environment;
  readonly localModel?: ReasoningModel;
  readonly fetch?: Fetch;
} = {}): ModelRoute =>
  readSetting('TELK_MODEL_ROUTE', env) === 'professional-service'
    ? serviceRoute(env, fetch)
    : localRoute(localModel);
