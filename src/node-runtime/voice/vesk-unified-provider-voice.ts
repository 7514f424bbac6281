// Hands one order to up to three outside providers and reports back in VESK's voice. The summary that
// is spoken stays on the node: a page can name it, but cannot put words into it.

import { randomUUID } from 'node:crypto';
import { PROVIDER_FAILURES } from '../../public/ai-bridge/provider-failures.js';
import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import { areFunctions, is } from '../../public/common/shapes.js';
import { cutText } from '../../public/common/text.js';
import type { CallerRequest } from '../accounts/auth-service/principals.js';
import type { UniversalAIBridge } from '../ai-bridge/universal-ai-bridge.js';
import { demand, isRefusal, refusal } from '../common/refusal.js';
import { guard, type Route, route } from '../http/route.js';
import { belongsTo, createNarrationJobs, type NarrationOptions } from './narration-jobs.js';
import { narrationRoutes, type VoiceAccess, voiceGateway } from './narration-routes.js';
import {
  PROVIDER_LABELS,
  type ProviderResult,
  readOrder,
  resultOf,
  said,
} from './vesk-unified-provider-voice/assignments.js';
import { documentDraft, spokenSummary } from './vesk-unified-provider-voice/summary.js';

const KEPT_MS = 20 * 60_000;

const VoiceOrder = is.exact({ coordinationId: isUuidInAnyCase });

interface Coordination {
  readonly organizationId: string;
  readonly userId: string;
  readonly at: number;
  readonly narration: string;
}

export function createVESKUnifiedProviderVoice(
  options: NarrationOptions & { readonly bridge: Pick<UniversalAIBridge, 'run'> },
) {
  const { bridge, authorize, voice, clock = Date.now } = options;
  if (!areFunctions(bridge?.run, authorize, voice?.synthesize)) {
    throw new Error(
      'VESK coordination requires bridge authorization and the established voice engine',
    );
  }
  const coordinations = new Map<string, Coordination>();
  const jobs = createNarrationJobs(options, {
    member: {
      roles: OWNERS_AND_ADMINS,
      invalidId: said('Invalid organization'),
      denied: said('Current organization manager permission required'),
      foreignOrigin: said('Cross-origin provider coordination denied'),
    },
    places: 2,
    keptMs: KEPT_MS,
    messages: {
      pending: 'VESK briefing queued',
      running: 'VESK is speaking verified-attribution provider results',
      ready: 'VESK briefing audio ready',
      failed: 'VESK voice unavailable',
    },
    longestFailure: 160,
    refusals: {
      full: said('VESK custom voice is busy'),
      unknown: said('VESK voice job not accessible to this member'),
      notReady: said('VESK voice recording is not ready'),
      invalidAudio: said('VESK voice worker did not produce a WAV recording'),
    },
  });

  async function admit(request: CallerRequest, organizationId: string) {
    const member = await jobs.admit(request, organizationId);
    for (const [id, { at }] of coordinations) {
      if (clock() - at > KEPT_MS) coordinations.delete(id);
    }
    return member;
  }

  async function coordinate(request: CallerRequest, organizationId: string, body: unknown) {
    const member = await admit(request, organizationId);
    const { assignments, corraDraftRequested } = readOrder(body);
    const providers: ProviderResult[] = [];
    const failures: { provider: string; label: string; error: string }[] = [];
    for (const assignment of assignments) {
      try {
        const input = { ...assignment, consentToExternalTransfer: true };
        // Whoever has left before anybody was asked pays nothing. Later, only their connection may have broken, and for
        // half of the answers they would ask everybody again.
        const req = providers.length > 0 ? { headers: request.headers } : request;
        const receipt = await bridge.run({ req, org: organizationId, input });
        providers.push(resultOf(assignment, receipt, member));
      } catch (error) {
        const { provider } = assignment;
        // As everywhere, only a refusal's words are for the caller.
        const message = (isRefusal(error) && error.message) || 'Provider unavailable';
        failures.push({ provider, label: PROVIDER_LABELS[provider], error: cutText(message, 180) });
      }
    }
    if (providers.length === 0) throw refusal(502, said(PROVIDER_FAILURES.noneAnswered));

    const { userId } = member;
    const coordinationId = randomUUID();
    const narration = spokenSummary(providers, corraDraftRequested);
    coordinations.set(coordinationId, { organizationId, userId, at: clock(), narration });
    return {
      schema: 'wovent.vesk.unified-provider-coordination.v1',
      organizationId,
      requestedBy: userId,
      coordinationId,
      voiceIdentity: 'VESK',
      voiceText: narration,
      providers,
      failures,
      complete: failures.length === 0,
      corraDraftRequested,
      corraDraftStatus: corraDraftRequested ? 'proposed-needs-human-Corra-review' : 'not-requested',
      documentDraft: corraDraftRequested ? documentDraft(providers) : null,
      requiresHumanReview: true,
      externalActionExecuted: false,
      trainingQualified: false,
      providerSpecificVoiceUsed: false,
    };
  }

  /** Finds a coordination that the calling member has started. */
  async function report(request: CallerRequest, organizationId: string, coordinationId: string) {
    const member = await admit(request, organizationId);
    const coordination = coordinations.get(coordinationId);
    if (!coordination || !belongsTo(coordination, member)) {
      throw refusal(
        404,
        said('VESK coordination receipt not accessible to this member'),
        'AI_COORDINATION_FORGOTTEN',
      );
    }
    return { member, narration: coordination.narration };
  }

  return {
    coordinate,
    report,

    async queueVoice(request: CallerRequest, organizationId: string, body: unknown) {
      const invalid = said('Only a server-issued coordination ID can be narrated');
      const { coordinationId } = demand(VoiceOrder, body, 400, invalid);
      const { member, narration } = await report(request, organizationId, coordinationId);
      return {
        organizationId,
        ...jobs.start(member, narration, coordinationId),
        voice: voice.label,
      };
    },

    voiceStatus: jobs.telling({
      source: 'authorized-server-provider-receipts',
      voice: voice.label,
      providerVoiceUsed: false,
    }),

    voiceAudio: jobs.audio,

    cancelVoice: jobs.cancelling('VESK narration stopped by the authorized user'),
  };
}

export function createVESKCoordinationRoutes(
  service: ReturnType<typeof createVESKUnifiedProviderVoice>,
  admits: VoiceAccess,
): readonly Route[] {
  const ownOrigin = guard.origin('Cross-origin VESK AI coordination denied');
  const notLocal = 'VESK custom voice requires owner-local node or approved HTTPS voice gateway';
  const { queueVoice, voiceStatus, voiceAudio, cancelVoice } = service;
  return [
    route({
      path: '/api/ai-bridge/orgs/{organizationId}/coordinate',
      methods: ['POST'],
      otherMethods: 'pass',
      guards: [ownOrigin],
      body: { limit: 9000 },
      serve: ({ request, ids, body }) => service.coordinate(request, ids.organizationId, body),
    }),
    // A coordination cannot be read back, by any method or under any id.
    route({
      path: '/api/ai-bridge/orgs/{organizationId}/coordinate{rest:rest}',
      methods: 'any',
      otherMethods: 'pass',
      guards: [ownOrigin],
      serve() {
        throw refusal(403, notLocal, 'OWNER_LOCAL_ONLY');
      },
    }),
    ...narrationRoutes(
      { queue: queueVoice, status: voiceStatus, audio: voiceAudio, cancel: cancelVoice },
      {
        path: '/api/ai-bridge/orgs/{organizationId}/voice',
        guards: [ownOrigin, voiceGateway(admits, notLocal)],
        unsupported: 'Unsupported VESK coordination action',
        bodyLimit: 400,
      },
    ),
  ];
}
