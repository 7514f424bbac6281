// The node's side of the HUD page, which holds no workspace key: it says who is asking and who VESK
// is, and stores answers and briefings in the workspace on the page's behalf.

import { randomUUID } from 'node:crypto';
import { fieldsOf } from '../../public/common/fields.js';
import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { READERS } from '../../public/common/roles.js';
import { is } from '../../public/common/shapes.js';
import { reportValues } from '../../public/reports/report-record.js';
import { composeReport } from '../../public/reports/reporting-engine.js';
import { isVESK } from '../../public/workforce/named-employees.js';
import { taughtColleague } from '../../public/workforce/taught-colleague.js';
import { workforceRecords } from '../../public/workforce/workbench/roster.js';
import type { CallerRequest } from '../accounts/auth-service/principals.js';
import { sha256Hex } from '../common/digests.js';
import { hasErrorCode } from '../common/files.js';
import { demand, refusal } from '../common/refusal.js';
import { type Environment, readSetting } from '../common/settings.js';
import { isoTime } from '../common/time.js';
import { guard, type Route, route } from '../http/route.js';
import { isAdministrator, requireAdministrator } from '../workforce/administrator.js';
import { isManager, presentEmployees } from '../workforce/employees.js';
import type { NodeAuthority } from '../workforce/node-authority.js';
import { LONGEST_ANSWER, LONGEST_QUESTION } from '../workforce/reasoning.js';
import { type LoadOrganization, liveRecord } from '../workspace/organization-loader.js';
import type { RoomWriter } from '../workspace/room-writer.js';
import { type Authorize, memberCheck } from './member-check.js';
import { verifySignedAnswer } from './signed-answer.js';

const WRITER = {
  actor: 'vesk-organization-voice-hud',
  conflict: 'Encrypted organization workspace changed',
};
const UNSIGNED = 'Signed VESK receipt required';

const Reply = is.exact({
  employeeId: isUuidInAnyCase,
  question: is.optional(is.text({ max: LONGEST_QUESTION })),
  response: is.text({ min: 3, max: LONGEST_ANSWER }),
  model: is.text(),
  sourceHashes: is.list(is.anything, { max: 30 }),
  executionReceipt: is.anything,
  signed: is.anything,
});
const BriefingOrder = is.exact({ mode: is.anything });
const Mode = is.oneOf('on-demand', 'morning', 'midday', 'evening', 'weekly');

export function createVESKHUDService(options: {
  readonly authorize: Authorize;
  readonly authority: Pick<NodeAuthority, 'verifySigned'>;
  readonly loadOrganization: LoadOrganization;
  readonly writeToRoom: RoomWriter;
  readonly environment?: Environment;
  readonly clock?: () => number;
}) {
  const { authority, loadOrganization, writeToRoom, environment, clock = Date.now } = options;
  const admit = memberCheck(options.authorize, {
    roles: READERS,
    invalidId: 'Invalid organization',
    denied: 'Registered organization membership required',
    foreignOrigin: 'Cross-origin HUD request denied',
  });

  async function context(request: CallerRequest, organizationId: string) {
    const member = await admit(request, organizationId);
    const needsManager = () =>
      refusal(409, 'One enrolled VESK manager required for this organization');
    const organization = await loadOrganization(organizationId).catch((error: unknown) => {
      // Nobody has opened the organization yet, as after a whole tree of them was laid out.
      throw hasErrorCode(error, 'ENOENT') ? needsManager() : error;
    });
    const [vesk, another] = presentEmployees(organization, isVESK);
    if (!vesk || another) throw needsManager();
    const { userId, preferredName, organizationRole: role, positionTitle } = member;
    return {
      organizationId,
      organizationName: organization.org.name,
      identity: { userId, preferredName, role, positionTitle },
      veskEmployeeId: vesk.id,
      canExecute: isAdministrator(member, organizationId),
      sourceScope: 'approved-only',
      voice: 'approved-original-vesk-only',
      requiresSignedReceipts: true,
    };
  }

  /** The worklog has the id of the signed task, so an answer is stored once however often it comes. */
  async function saveReply(request: CallerRequest, organizationId: string, body: unknown) {
    const member = await admit(request, organizationId);
    requireAdministrator(
      member,
      organizationId,
      'VESK HUD execution restricted to authorized administrators',
    );
    const reply = demand(Reply, body, 400, 'Invalid VESK reply payload');
    demand(isUuidInAnyCase, fieldsOf(fieldsOf(reply.signed).receipt).taskId, 403, UNSIGNED);
    const altered = 'VESK reply text differs from signed result';
    const { receipt, signature } = await verifySignedAnswer(authority, member, reply, {
      unsigned: UNSIGNED,
      foreign: 'VESK signed receipt does not belong to this user and organization',
      altered,
    });
    const { question } = reply;
    if (question !== undefined && sha256Hex(question) !== receipt.taskSha256) {
      throw refusal(403, altered);
    }
    const receiptId = receipt.taskId;

    return writeToRoom<object>({ organizationId, ...WRITER }, (organization) => {
      const managers = presentEmployees(organization, isManager);
      const employee = managers.find(({ id }) => id === reply.employeeId);
      if (!employee) {
        throw refusal(403, 'VESK manager is not enrolled in this organization');
      }
      if (liveRecord(organization, 'ai-worklog', receiptId)) {
        return { changes: [], answer: { ok: true, receiptId, alreadyStored: true } };
      }
      // The voice window has no records in which it could find who was taught more, or something newer.
      const taught = taughtColleague(workforceRecords(organization), reply);
      const patch = {
        organizationId,
        employeeId: employee.id,
        employeeName: 'VESK',
        requestedBy: { userId: member.userId },
        ...(question && { question }),
        response: reply.response,
        model: reply.model,
        sourceHashes: reply.sourceHashes,
        citationStatus: 'signed-model-result-not-human-approved',
        status: 'review-required',
        reviewState: 'pending',
        externalActionsExecuted: false,
        nodeTaskId: receiptId,
        nodeReceipt: receipt,
        nodeReceiptSignature: signature,
        nodeSoftwareSigned: true,
        executionNodeSigned: true,
        hardwareAttested: false,
        origin: 'wovent-standalone-vesk-hud',
        createdAt: isoTime(clock()),
      };
      return {
        changes: [{ entityType: 'ai-worklog', entityId: receiptId, patch }],
        answer: { ok: true, receiptId, reviewState: 'pending', ...(taught && { taught }) },
      };
    });
  }

  async function generateBriefing(request: CallerRequest, organizationId: string, wanted: unknown) {
    const member = await admit(request, organizationId);
    requireAdministrator(
      member,
      organizationId,
      'Executive briefing requires an organization administrator',
    );
    const mode = demand(Mode, wanted, 400, 'Invalid report mode');

    return writeToRoom({ organizationId, ...WRITER }, ({ org, ops, standing }) => {
      const report = composeReport({
        workspace: { id: organizationId, name: org.name, ops, standing },
        role: member.organizationRole,
        userId: member.userId,
        mode,
        now: clock(),
        timeZone:
          readSetting('VESK_BRIEFING_TIME_ZONE', environment) ||
          Intl.DateTimeFormat().resolvedOptions().timeZone,
      });
      const reportId = randomUUID();
      const patch = reportValues(report, false);
      return {
        changes: [{ entityType: 'ai-report', entityId: reportId, patch }],
        answer: {
          ok: true,
          reportId,
          organizationId,
          mode,
          day: report.day,
          transcript: report.transcript,
          sourceCount: patch.sourceCount,
          voiceState: 'available-on-approved-local-engine',
          approvalState: report.approvalState,
        },
      };
    });
  }

  return { context, saveReply, generateBriefing };
}

export function createVESKHUDRoutes(
  hud: ReturnType<typeof createVESKHUDService>,
): readonly Route[] {
  const shared = {
    guards: [guard.ownerLocal('VESK HUD requires the approved owner-local node')],
    otherMethods: { refuse: 'Unsupported VESK HUD method' },
  };
  return [
    route({
      ...shared,
      path: '/api/ai/orgs/{organizationId}/hud/context',
      methods: ['GET'],
      serve: ({ request, ids }) => hud.context(request, ids.organizationId),
    }),
    route({
      ...shared,
      path: '/api/ai/orgs/{organizationId}/hud/receipt',
      methods: ['POST'],
      body: { limit: 24_000 },
      serve: ({ request, ids, body }) => hud.saveReply(request, ids.organizationId, body),
    }),
    route({
      ...shared,
      path: '/api/ai/orgs/{organizationId}/hud/briefing',
      methods: ['POST'],
      body: { limit: 1000 },
      serve({ request, ids, body }) {
        const { mode } = demand(BriefingOrder, body, 400, 'Unsupported briefing inputs');
        return hud.generateBriefing(request, ids.organizationId, mode || 'on-demand');
      },
    }),
  ];
}
