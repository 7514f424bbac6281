// Speaks the organization manager's status as it is now. No word of it comes from the page.

import { fieldsOf } from '../../public/common/fields.js';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import { areFunctions, is } from '../../public/common/shapes.js';
import type { CallerRequest, ManagerPrincipal } from '../accounts/auth-service/principals.js';
import { demand, refusal } from '../common/refusal.js';
import { guard, type Route } from '../http/route.js';
import { createNarrationJobs, type NarrationOptions } from './narration-jobs.js';
import { narrationRoutes } from './narration-routes.js';

const SOURCE = 'authenticated-manager-status';

const said = (text: string): string => `VESK_MANAGER_VOICE: ${text}`;

const Count = is.integer({ min: 0 });
const Status = is.object({
  managedBy: is.oneOf('VESK'),
  externalEffectsAuthorized: is.oneOf(false),
  activeMissions: Count,
  completedMissions: Count,
  blockedMissions: Count,
  awaitingEnrollment: Count,
  reviewRequiredWorklogs: Count,
  monitoringEnabled: is.anything,
});

function narrationOf(answer: unknown, organizationId: string): string {
  if (fieldsOf(answer).organizationId !== organizationId) {
    throw refusal(403, said('Manager returned a foreign organization'));
  }
  const status = demand(Status, answer, 502, said('Authoritative manager status is invalid'));
  return (
    "This is VESK. Your organization's autonomous workforce report: " +
    `${status.activeMissions} active missions, ${status.completedMissions} completed missions, ` +
    `${status.blockedMissions} blocked missions, and ${status.awaitingEnrollment} proposed employees awaiting authorization. ` +
    `${status.reviewRequiredWorklogs} work products still require independent review. ` +
    `Continuous internal management is ${status.monitoringEnabled === true ? 'enabled' : 'disabled'}. ` +
    'No professional approval or external action is implied by this report. End of briefing.'
  );
}

export function createVESKManagerVoice(
  options: NarrationOptions & {
    readonly manager: {
      status(order: { organizationId: string; requester: ManagerPrincipal }): Promise<unknown>;
    };
  },
) {
  const { authorize, manager, voice } = options;
  if (!areFunctions(authorize, manager?.status, voice?.synthesize)) {
    throw new Error('Manager voice requires validated organization sources');
  }
  const jobs = createNarrationJobs(options, {
    member: {
      roles: OWNERS_AND_ADMINS,
      invalidId: said('Invalid organization ID'),
      denied: said('Current organization owner/admin required'),
      foreignOrigin: said('Cross-origin manager voice denied'),
    },
    places: 2,
    keptMs: 25 * 60_000,
    messages: {
      pending: `Queued ${voice.label}`,
      running: 'Synthesizing approved organization summary',
      ready: 'VESK management report ready',
      failed: 'Approved VESK voice unavailable',
    },
    longestFailure: 150,
    refusals: {
      full: said('Original VESK voice is busy'),
      unknown: said('Manager narration not available for this member'),
      notReady: said('Approved VESK voice recording not ready'),
      invalidAudio: said('Approved VESK voice worker returned invalid audio'),
    },
  });

  return {
    async queue(request: CallerRequest, organizationId: string, body: unknown) {
      const requester = await jobs.admit(request, organizationId);
      demand(is.exact({}), body, 400, said('Manager narration accepts no client text'));
      const text = narrationOf(await manager.status({ organizationId, requester }), organizationId);
      return { organizationId, ...jobs.start(requester, text), voice: voice.label, source: SOURCE };
    },

    status: jobs.telling({
      source: SOURCE,
      voice: voice.label,
      modelTextProvidedByClient: false,
    }),

    audio: jobs.audio,

    cancel: jobs.cancelling('Authorized user interrupted VESK manager narration'),
  };
}

export const createVESKManagerVoiceRoutes = (
  service: ReturnType<typeof createVESKManagerVoice>,
): readonly Route[] =>
  narrationRoutes(service, {
    path: '/api/ai/orgs/{organizationId}/telk/manager/voice',
    guards: [guard.ownerLocal('VESK manager speech requires an authenticated owner-local node')],
    unsupported: 'Unsupported VESK manager narration operation',
    bodyLimit: 500,
  });
