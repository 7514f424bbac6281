// Speaks a member's stored briefing. Any writer can change a stored text, so the briefing is composed
// again from the organization's records, and spoken only when that gives the same words.

import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { READERS } from '../../public/common/roles.js';
import { is } from '../../public/common/shapes.js';
import { textOf } from '../../public/common/text.js';
import { composeReport, type OrganizationReport } from '../../public/reports/reporting-engine.js';
import type { CallerRequest, WorkspacePrincipal } from '../accounts/auth-service/principals.js';
import { sha256Hex } from '../common/digests.js';
import { demand, refusal } from '../common/refusal.js';
import { guard, type Route } from '../http/route.js';
import {
  type LoadedOrganization,
  type LoadOrganization,
  liveRecord,
} from '../workspace/organization-loader.js';
import { createNarrationJobs, type NarrationOptions } from './narration-jobs.js';
import { narrationRoutes } from './narration-routes.js';

const NOT_YOURS = 'Report cannot be narrated for this signed-in identity';

const Order = is.exact({ reportId: isUuidInAnyCase });
const SpokenEdition = is.text({ max: 3500, pattern: /^This is VESK's.*End of briefing\./s });

function storedReport(organization: LoadedOrganization, member: WorkspacePrincipal, id: string) {
  const OwnReport = is.object({
    schema: is.oneOf('wovent.org-report.v1'),
    organizationId: is.oneOf(member.organizationId),
    requestedBy: is.oneOf(member.userId),
    accessRole: is.oneOf(...READERS),
    mode: is.anything,
    createdAt: is.anything,
    timeZone: is.anything,
    transcript: is.text({ min: 10 }),
    voiceTranscript: is.anything,
    sourceIds: is.list(is.anything),
  });
  const stored = demand(
    OwnReport,
    liveRecord(organization, 'ai-report', id)?.values,
    403,
    NOT_YOURS,
  );
  demand(SpokenEdition, stored.voiceTranscript || stored.transcript, 403, NOT_YOURS);
  return stored;
}

function verifiedWords(organization: LoadedOrganization, member: WorkspacePrincipal, id: string) {
  const stored = storedReport(organization, member, id);
  const { org, orgId, ops, standing } = organization;
  let composed: OrganizationReport;
  try {
    composed = composeReport({
      workspace: { id: orgId, name: org.name, ops, standing },
      role: member.organizationRole,
      userId: member.userId,
      mode: textOf(stored.mode),
      now: textOf(stored.createdAt),
      timeZone: textOf(stored.timeZone),
    });
  } catch {
    throw refusal(409, 'Report cannot be source-verified');
  }
  if (
    composed.transcript !== stored.transcript ||
    (stored.voiceTranscript && composed.voiceTranscript !== stored.voiceTranscript) ||
    JSON.stringify(composed.sourceIds) !== JSON.stringify(stored.sourceIds)
  ) {
    throw refusal(409, 'Report source changed or narration is unverified; regenerate the briefing');
  }
  return composed.voiceTranscript;
}

export function createReportVoiceService(
  options: NarrationOptions & { readonly loadOrganization: LoadOrganization },
) {
  const { voice, loadOrganization } = options;
  const jobs = createNarrationJobs(options, {
    member: {
      roles: READERS,
      invalidId: 'Invalid organization ID',
      denied: 'Organization membership required',
      foreignOrigin: 'Cross-origin report voice denied',
    },
    places: 3,
    keptMs: 30 * 60_000,
    messages: {
      pending: 'Waiting for the approved VESK narrator',
      running: 'Generating original VESK voice on the approved local node',
      ready: 'Approved voice recording ready',
      failed: 'Approved VESK voice unavailable',
    },
    failedState: (message) => (message.includes('3500 MB') ? 'held-for-memory' : 'failed'),
    refusals: {
      full: 'VESK has reached the private narration queue limit',
      unknown: 'Narration job not found',
      notReady: 'Voice audio is not yet available',
    },
  });

  return {
    async queue(request: CallerRequest, organizationId: string, body: unknown) {
      const member = await jobs.admit(request, organizationId);
      const { reportId } = demand(Order, body, 400, 'Validated report ID is required');
      const words = verifiedWords(await loadOrganization(organizationId), member, reportId);
      // A report that was written anew under its id must not get the earlier words' recording.
      return jobs.start(member, words, `${reportId}:${sha256Hex(words)}`);
    },

    async status(request: CallerRequest, organizationId: string, jobId: string) {
      const { state, message } = await jobs.find(request, organizationId, jobId);
      return { jobId, state, message, voice: voice.label, storedOnDisk: false };
    },

    audio: jobs.audio,
  };
}

export const createReportVoiceRoutes = (
  service: ReturnType<typeof createReportVoiceService>,
): readonly Route[] =>
  narrationRoutes(service, {
    path: '/api/ai/orgs/{organizationId}/reports/voice',
    guards: [guard.ownerLocal('Approved VESK voice is available only on the owner-local node')],
    unsupported: 'Unsupported VESK report voice method',
    bodyLimit: 4096,
    ranges: true,
  });
