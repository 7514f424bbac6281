// Speaks an answer of the organization's VESK, and only one that this node has signed.

import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import { is } from '../../public/common/shapes.js';
import { SPOKEN_ANSWER_LENGTH } from '../../public/voice/voice-terms.js';
import { isVESK } from '../../public/workforce/named-employees.js';
import type { CallerRequest, WorkspacePrincipal } from '../accounts/auth-service/principals.js';
import { hasErrorCode } from '../common/files.js';
import { demand, refusal } from '../common/refusal.js';
import { type Route, route } from '../http/route.js';
import { presentEmployees } from '../workforce/employees.js';
import type { NodeAuthority } from '../workforce/node-authority.js';
import type { LoadOrganization } from '../workspace/organization-loader.js';
import { createNarrationJobs, type NarrationOptions, type VoiceJob } from './narration-jobs.js';
import { narrationRoutes, type VoiceAccess, voiceGateway } from './narration-routes.js';
import { verifySignedAnswer } from './signed-answer.js';
import { TRAINED_VESK_VOICE_ID } from './vesk-trained-voice.js';

const LISTED_JOBS = 15;

const SpokenAnswer = is.exact({
  employeeId: isUuidInAnyCase,
  response: is.text(SPOKEN_ANSWER_LENGTH),
  model: is.text({ max: 120 }),
  sourceHashes: is.list(is.anything),
  executionReceipt: is.anything,
  signed: is.anything,
});

export function createAssistantVoice(
  options: NarrationOptions & {
    readonly authority: Pick<NodeAuthority, 'requireGrant' | 'verifySigned'>;
    readonly loadOrganization: LoadOrganization;
  },
) {
  const { voice, authority, loadOrganization } = options;
  if (voice.trainedModel && voice.label !== TRAINED_VESK_VOICE_ID) {
    throw new Error('VESK trained-voice label must match the pinned model identity');
  }
  const jobs = createNarrationJobs(options, {
    member: {
      roles: OWNERS_AND_ADMINS,
      invalidId: 'Invalid organization',
      denied: 'VESK voice requires an authorized organization administrator',
      foreignOrigin: 'Cross-origin voice action denied',
    },
    places: 2,
    keptMs: 30 * 60_000,
    messages: {
      pending: 'Waiting for the approved VESK voice',
      running: `Generating signed speech using ${voice.label}`,
      ready: `VESK speech ready: ${voice.label}`,
      failed: 'VESK voice engine unavailable',
    },
    longestFailure: 180,
    refusals: {
      full: 'Approved VESK voice queue is full; please use the text answer',
      unknown: 'VESK voice job unavailable',
      notReady: 'VESK voice audio is not ready',
    },
  });

  const requireGrant = (requester: WorkspacePrincipal, employeeId: string) =>
    authority.requireGrant({
      organizationId: requester.organizationId,
      employeeId,
      scope: 'ai.reason',
      requester,
    });

  /** Why VESK could not answer this member at all, whatever the voice. */
  async function obstacleFor(member: WorkspacePrincipal): Promise<string | null> {
    const organization = await loadOrganization(member.organizationId).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return null;
      throw error;
    });
    if (!organization)
      return 'This organization has no synchronized VESK workspace on this node yet';
    const [vesk] = presentEmployees(organization, isVESK);
    if (!vesk) return 'VESK manager is not enrolled in this organization';
    return requireGrant(member, vesk.id).then(
      () => null,
      () => 'VESK requires an authorized owner-granted reasoning node',
    );
  }

  const statusOf = ({ id, state, message, organizationId }: VoiceJob) => ({
    jobId: id,
    state,
    message,
    voice: voice.label,
    organizationId,
    modelOnly: false,
    ...(voice.trainedModel && { trainedVoiceCandidate: true, productionApproved: false }),
  });

  return {
    async readiness(request: CallerRequest, organizationId: string) {
      const reason = await obstacleFor(await jobs.admit(request, organizationId));
      return {
        organizationId,
        ...(reason ? { available: false, reason } : await voice.readiness()),
      };
    },

    async queue(request: CallerRequest, organizationId: string, body: unknown) {
      const member = await jobs.admit(request, organizationId);
      const answer = demand(SpokenAnswer, body, 400, 'Invalid VESK signed spoken response');
      const organization = await loadOrganization(organizationId);
      const managers = presentEmployees(organization, isVESK);
      const employee = managers.find(({ id }) => id === answer.employeeId);
      if (!employee) {
        throw refusal(403, 'VESK manager must belong to this organization');
      }
      await requireGrant(member, employee.id);
      const { receipt } = await verifySignedAnswer(authority, member, answer, {
        unsigned: 'Unsigned assistant response denied',
        foreign: 'Assistant answer belongs to a different member or employee',
        altered: 'Spoken words do not match the signed model output',
      });
      const notice = voice.trainedModel
        ? ''
        : `This is VESK for ${organization.org.name}. This answer needs human review. `;
      return jobs.start(member, `${notice}${answer.response}`, receipt.taskId);
    },

    status: async (request: CallerRequest, organizationId: string, jobId: string) =>
      statusOf(await jobs.find(request, organizationId, jobId)),

    audio: jobs.audio,

    async list(request: CallerRequest, organizationId: string) {
      const own = jobs.jobsOf(await jobs.admit(request, organizationId));
      return {
        schema: 'krt.vesk.authorized-voice-jobs.v1',
        organizationId,
        jobs: own.slice(0, LISTED_JOBS).map(statusOf),
      };
    },

    cancel: jobs.cancelling('VESK speech stopped by its authorized user'),
  };
}

export const createAssistantVoiceRoutes = (
  service: ReturnType<typeof createAssistantVoice>,
  admits: VoiceAccess,
): readonly Route[] => [
  route({
    path: '/api/ai/orgs/{organizationId}/assistant/voice/readiness',
    methods: ['GET'],
    otherMethods: 'pass',
    guards: [
      voiceGateway(
        admits,
        'VESK voice prerequisites require owner-local authorization or an explicitly trusted HTTPS gateway',
      ),
    ],
    serve: ({ request, ids }) => service.readiness(request, ids.organizationId),
  }),
  ...narrationRoutes(service, {
    path: '/api/ai/orgs/{organizationId}/assistant/voice',
    guards: [
      voiceGateway(
        admits,
        'VESK trained voice requires an authenticated owner-local node or approved HTTPS gateway',
      ),
    ],
    unsupported: 'Unsupported VESK assistant narration action',
    bodyLimit: 8000,
  }),
];
