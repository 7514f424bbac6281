// Sends a request to the first provider that is capable of it, caps the calls in flight, and checks the
// receipt that comes back.

import { is } from '../../../public/common/shapes.js';
import {
  BLOCKED_OUTPUT,
  type ReasoningModel,
  type ReasoningRequest,
} from '../../workforce/reasoning.js';
import {
  CAPABILITIES,
  type Capability,
  isProviderId,
  LONGEST_MODEL_TEXT,
  type ReasoningProvider,
  routerRefusal,
  safeRequest,
} from './reasoning-router/contract.js';

export { createOpenAICompatibleTELKProvider } from './reasoning-router/chat-completions.js';
export { type ReasoningProvider, safeRequest };

export const TELK_MODEL_ROUTER_SCHEMA = 'krt.telk.reasoning-router.v1';

const isProvider = is.object({
  id: isProviderId,
  capabilities: is.list(is.oneOf(...CAPABILITIES)),
  infer: (value: unknown): value is ReasoningModel => typeof value === 'function',
});

function neededBy({ kind }: ReasoningRequest): Capability {
  if (kind === 'software_engineer') return 'code';
  return kind === 'profession_specialist' ? 'professional' : 'general';
}

function canServe(
  { capabilities, roleIds }: ReasoningProvider,
  request: ReasoningRequest,
): boolean {
  const { templateId = '' } = request;
  if (roleIds && !roleIds.includes(templateId)) return false;
  const needed = neededBy(request);
  return (
    capabilities.includes(needed) ||
    (needed === 'general' && capabilities.includes('professional')) ||
    (needed === 'professional' &&
      templateId === 'document-controller' &&
      capabilities.includes('document-control'))
  );
}

const answers = (request: ReasoningRequest, receipt: unknown): boolean =>
  is.object({
    organizationId: is.oneOf(request.organizationId),
    employeeId: is.oneOf(request.employeeId),
    answer: is.text({ max: LONGEST_MODEL_TEXT, pattern: /\S/ }),
    externalActionExecuted: is.oneOf(false),
  })(receipt) &&
  ['cpuOnly', 'remoteManaged'].some((origin) => Reflect.get(receipt, origin) === true);

export function createTELKReasoningRouter({
  providers = [],
  allowWeakDevelopmentFallback = false,
  maxConcurrent = 3,
  requiredProvider,
}: {
  readonly providers?: readonly ReasoningProvider[];
  readonly allowWeakDevelopmentFallback?: boolean;
  readonly maxConcurrent?: number;
  readonly requiredProvider?: string;
} = {}) {
  if (!is.list(isProvider)(providers)) throw routerRefusal(400, 'invalid providers');
  if (!is.integer({ min: 1, max: 64 })(maxConcurrent)) {
    throw routerRefusal(400, 'invalid model concurrency');
  }
  if (new Set(providers.map(({ id }) => id)).size !== providers.length) {
    throw routerRefusal(400, 'duplicate model provider');
  }

  let inFlight = 0;
  let completed = 0;
  let lastProvider: string | null = null;

  function choose(request: ReasoningRequest): ReasoningProvider {
    let chosen = providers.find(
      (provider) =>
        (!requiredProvider || provider.id === requiredProvider) && canServe(provider, request),
    );
    if (allowWeakDevelopmentFallback && !requiredProvider) {
      chosen ??= providers.find(
        ({ developmentOnly, capabilities }) => developmentOnly && capabilities.includes('general'),
      );
    }
    if (!chosen) throw routerRefusal(503, 'capable inference provider is not configured');
    if (chosen.developmentOnly && !allowWeakDevelopmentFallback) {
      throw routerRefusal(
        503,
        'development-only reasoning does not meet required model capability',
      );
    }
    return chosen;
  }

  async function call(provider: ReasoningProvider, ...task: Parameters<ReasoningModel>) {
    inFlight += 1;
    try {
      return await provider.infer(...task);
    } finally {
      inFlight -= 1;
    }
  }

  const infer: ReasoningModel = async (request, options) => {
    safeRequest(request);
    // Nothing is awaited between this test and the count, so no two calls share the last place.
    if (inFlight >= maxConcurrent) throw routerRefusal(429, 'model capacity busy');
    const provider = choose(request);
    const receipt = await call(provider, request, options);
    if (!answers(request, receipt)) {
      throw routerRefusal(
        502,
        'provider produced an invalid organization-scoped reasoning receipt',
      );
    }
    if (receipt.citationStatus === BLOCKED_OUTPUT) {
      throw routerRefusal(422, 'model could not complete the professional task');
    }
    completed += 1;
    lastProvider = provider.id;
    return {
      ...receipt,
      router: TELK_MODEL_ROUTER_SCHEMA,
      routerProvider: provider.id,
      professionalCompetenceCertified: false,
    };
  };

  const status = () =>
    ({
      schema: TELK_MODEL_ROUTER_SCHEMA,
      providers: providers.map(({ id, capabilities, developmentOnly = false }) => ({
        id,
        capabilities: [...capabilities],
        developmentOnly,
      })),
      inFlight,
      maxConcurrent,
      completed,
      lastProvider,
      externalActionsGranted: false,
    }) as const;

  return { infer, status };
}
