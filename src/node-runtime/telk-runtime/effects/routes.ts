// Checked work and its review over HTTP, on any node and not only the owner's own machine. A row
// lets every member through to its service, which then asks for the role that it needs.

import { type Fields, hasOnlyFields } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { hasErrorCode } from '../../common/files.js';
import { refusal } from '../../common/refusal.js';
import { guard, type Route, route, withStatus } from '../../http/route.js';
import { createCorraIndependentQualification } from './corra-independent-qualification.js';
import type { ReviewedExperience } from './reviewed-experience.js';
import type { QualificationServices } from './shared/qualification.js';
import { verifyStoredSheetAudit } from './sheet-audit-effect.js';
import { createSheetIndependentQualification } from './sheet-independent-qualification.js';
import {
  executeVerifiedSheetPeerReview,
  verifyStoredSheetPeerReview,
} from './sheet-peer-verification.js';
import type { SpecialistEffectHost } from './specialist-effect-host.js';
import {
  confirmVerifiedCalendarDraft,
  verifySyncedCalendarConfirmation,
} from './verified-calendar-confirmation.js';
import { type CalendarServices, verifySyncedCalendarDraft } from './verified-calendar-draft.js';

const TELK = '/api/ai/orgs/{organizationId}/telk';

interface EffectServices extends QualificationServices, CalendarServices {
  readonly effectHost: SpecialistEffectHost;
  readonly experience: ReviewedExperience;
}

/** A body's fields; `names` are all that it may have, with blanks between them. */
function readFields(body: unknown, names: string, invalid: string): Fields {
  if (!is.fields(body) || !hasOnlyFields(body, names.split(' '))) throw refusal(400, invalid);
  return body;
}

const members = (foreign: string) => [guard.aiUser, guard.origin(foreign)] as const;

const effectsRoute = ({ effectHost }: EffectServices): Route =>
  route({
    path: `${TELK}/effects`,
    methods: ['POST'],
    otherMethods: { refuse: 'Unsupported TELK effect operation' },
    guards: [
      guard.aiUser,
      guard.administrator('Organization owner/admin required for document effects'),
      guard.origin('Cross-origin TELK effect request denied'),
    ],
    body: { limit: 24_000 },
    serve({ ids: { organizationId }, principal, body }) {
      const names =
        'taskId employeeId assignmentId capability sourceId sourceSha256 title draftText';
      const asked = readFields(body, names, 'Unrecognized specialist effect input');
      return effectHost.execute({ ...asked, organizationId, actorUserId: principal.userId });
    },
  });

const experienceRoute = ({ experience }: EffectServices): Route =>
  route({
    path: `${TELK}/experience`,
    methods: ['GET', 'POST'],
    otherMethods: { refuse: 'Unsupported VESK experience method' },
    guards: members('Cross-origin VESK experience review denied'),
    body: { limit: 2400 },
    async serve({ request, ids: { organizationId }, principal: requester, body }) {
      if (request.method === 'GET') return experience.status({ organizationId, requester });
      const names = 'action worklogId verdict lesson sourceReference experienceId';
      const asked = readFields(body, names, 'Invalid VESK experience review payload');
      const sourceReference = asked.sourceReference || '';
      const order = { ...asked, sourceReference, organizationId, requester };
      if (asked.action === 'review') return withStatus(201, await experience.record(order));
      if (asked.action === 'revoke') return experience.revoke(order);
      throw refusal(400, 'VESK experience action must be review or revoke');
    },
  });

type StepCall = EffectServices & {
  readonly organizationId: string;
  readonly graphTaskId: string;
  readonly requester: ManagerPrincipal;
};

/** The work of one mission step: GET verifies it, and where there is an `act`, the owner may POST. */
interface StepRoute {
  readonly path: `${typeof TELK}/${string}/{graphTaskId}${'' | '/peer'}`;
  readonly foreign: string;
  readonly otherMethod: string;
  readonly verify: (call: StepCall) => unknown;
  readonly act?: {
    readonly action: string;
    readonly names: string;
    readonly limit: number;
    readonly notOwner: string;
    readonly invalid: string;
    readonly run: (call: StepCall, asked: Fields) => unknown;
  };
}

const STEP_ROUTES: readonly StepRoute[] = [
  {
    path: `${TELK}/calendar/drafts/{graphTaskId}`,
    foreign: 'Cross-origin calendar draft access denied',
    otherMethod: 'VESK drafts cannot be confirmed through this endpoint',
    verify: verifySyncedCalendarDraft,
  },
  {
    path: `${TELK}/calendar/confirm/{graphTaskId}`,
    foreign: 'Cross-origin owner calendar approval denied',
    otherMethod: 'Unsupported internal calendar confirmation method',
    verify: verifySyncedCalendarConfirmation,
    act: {
      action: 'confirm-internal',
      names: 'action expectedDraftSha256 approvalId acknowledgeConflicts reviewedConflictCount',
      limit: 600,
      notOwner: 'Only the authenticated owner can confirm VESK meetings',
      invalid: 'Explicit owner approval and exact draft hash required',
      run: (call, { expectedDraftSha256, approvalId, ...asked }) =>
        confirmVerifiedCalendarDraft({
          ...call,
          expectedDraftSha256,
          approvalId,
          acknowledgeConflicts: asked.acknowledgeConflicts === true,
          reviewedConflictCount: asked.reviewedConflictCount,
        }),
    },
  },
  {
    path: `${TELK}/sheets/audits/{graphTaskId}`,
    foreign: 'Cross-origin spreadsheet audit access denied',
    otherMethod: 'Spreadsheet audit access is read-only',
    verify: verifyStoredSheetAudit,
  },
  {
    path: `${TELK}/sheets/audits/{graphTaskId}/peer`,
    foreign: 'Cross-origin spreadsheet peer review denied',
    otherMethod: 'Unsupported spreadsheet peer review method',
    async verify(call) {
      try {
        return await verifyStoredSheetPeerReview(call);
      } catch (error) {
        // Every audit begins so, and the node's log would show a fault at each look at one.
        if (hasErrorCode(error, 'ENOENT'))
          throw refusal(404, 'No second analyst has checked this audit yet');
        throw error;
      }
    },
    act: {
      action: 'verify',
      names: 'action reviewerEmployeeId',
      limit: 350,
      notOwner: 'Only the organization owner may assign a verifying specialist',
      invalid: 'Explicit reviewer employee required',
      run: (call, { reviewerEmployeeId }) =>
        executeVerifiedSheetPeerReview({ ...call, reviewerEmployeeId }),
    },
  },
];

function stepRows(services: EffectServices, step: StepRoute): readonly Route[] {
  const { verify, act } = step;
  const path = step.path as `${typeof TELK}/{graphTaskId}`;
  const guards = members(step.foreign);
  const reading = route({
    path,
    methods: ['GET'],
    otherMethods: { refuse: step.otherMethod },
    guards,
    serve: ({ ids, principal }) => verify({ ...services, ...ids, requester: principal }),
  });
  if (!act) return [reading];
  const acting = route({
    path,
    methods: ['POST'],
    otherMethods: 'pass',
    guards: [...guards, guard.owner(act.notOwner)],
    body: { limit: act.limit },
    serve({ ids, principal, body }) {
      const asked = readFields(body, act.names, act.invalid);
      if (asked.action !== act.action) throw refusal(400, act.invalid);
      return act.run({ ...services, ...ids, requester: principal }, asked);
    },
  });
  return [acting, reading];
}

const QUALIFICATION_ROUTES = [
  {
    path: `${TELK}/qualification/sheet`,
    create: createSheetIndependentQualification,
    foreign: 'Cross-origin analyst qualification denied',
    otherMethod: 'Unsupported analyst review method',
    invalid: 'Invalid analyst qualification assessment',
  },
  {
    path: `${TELK}/qualification/corra`,
    create: createCorraIndependentQualification,
    foreign: 'Cross-origin independent qualification denied',
    otherMethod: 'Unsupported independent qualification method',
    invalid: 'Invalid independent specialist review input',
  },
] as const;

function qualificationRow(
  services: QualificationServices,
  { path, create, foreign, otherMethod, invalid }: (typeof QUALIFICATION_ROUTES)[number],
): Route {
  const { inspect, evaluate, status } = create(services);
  return route({
    path,
    methods: ['GET', 'POST'],
    otherMethods: { refuse: otherMethod },
    guards: members(foreign),
    body: { limit: 18_000 },
    async serve({ request, url, ids: { organizationId }, principal, body }) {
      const reviewer = { organizationId, reviewerUserId: principal.userId };
      if (request.method === 'POST') {
        const names =
          'employeeId graphTaskId evidenceSha256 scenarioId decision notes criterionDecisions';
        return withStatus(
          201,
          await evaluate({ ...readFields(body, names, invalid), ...reviewer }),
        );
      }
      const graphTaskId = url.searchParams.get('graphTaskId');
      const query = { ...reviewer, employeeId: url.searchParams.get('employeeId'), graphTaskId };
      return graphTaskId ? inspect(query) : status(query);
    },
  });
}

export const createEffectRoutes = (services: EffectServices): readonly Route[] => [
  effectsRoute(services),
  experienceRoute(services),
  ...STEP_ROUTES.flatMap((step) => stepRows(services, step)),
  ...QUALIFICATION_ROUTES.map((row) => qualificationRow(services, row)),
];
