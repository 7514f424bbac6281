// Publishes each member's scheduled briefings into the organization's room, whether or not a page is
// open.

import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { fieldsOf, hasOnlyFields, listOf } from '../../public/common/fields.js';
import { isRole } from '../../public/common/roles.js';
import { is } from '../../public/common/shapes.js';
import { messageOf, textOf } from '../../public/common/text.js';
import { getRecord, type MaterializedRecord } from '../../public/log/core.js';
import { reportId, reportValues } from '../../public/reports/report-record.js';
import { DEFAULT_TIME_ZONE } from '../../public/reports/reporting-engine/local-time.js';
import {
  composeReport,
  dueModes,
  isReportIdTaken,
  localDay,
  type ReportSchedule,
  reportsForUser,
  type ScheduledMode,
  validateSchedule,
} from '../../public/reports/reporting-engine.js';
import {
  memberByUserId,
  organizationById,
  readAccountFile,
  userById,
} from '../accounts/auth-service/database.js';
import type { ManagerPrincipal } from '../accounts/auth-service/principals.js';
import { readJsonFile, replaceFile } from '../common/files.js';
import { isOwnOrigin } from '../common/http.js';
import { type NoteFailure, oncePerCause } from '../common/log.js';
import { createQueueLock } from '../common/queue-lock.js';
import { refusal } from '../common/refusal.js';
import { guard, type Route, route } from '../http/route.js';
import type { RoomWriter } from '../workspace/room-writer.js';
import { isNearlyFull } from '../workspace/workspace-rooms.js';

export const SUBSCRIPTIONS_FILE = 'wovent-report-subscriptions.json';

const backgroundMode = 'owner-local-server';

/** After that a report is looked for again, since another member may have deleted or changed it. */
const KNOWN_FOR_MS = 60 * 60_000;

interface KnownReport {
  readonly values: MaterializedRecord['values'];
  readonly seenAt: number;
}

type Request = Pick<IncomingMessage, 'headers'>;

interface Subscriber {
  readonly organization: { readonly id: string; readonly name: string };
  readonly userId: string;
  readonly role: string;
  readonly schedule: ReportSchedule;
}

type TickSummary = Record<'checked' | 'generated' | 'errors' | 'disabled', number>;

function scheduleOf(body: unknown): ReportSchedule {
  if (!is.fields(body) || !hasOnlyFields(body, ['enabled', 'timeZone', 'slots'])) {
    throw refusal(400, 'Invalid reporting subscription');
  }
  try {
    return validateSchedule(body);
  } catch (error) {
    throw refusal(400, messageOf(error));
  }
}

export function createReportScheduler(options: {
  readonly root: string;
  readonly authorize: (request: Request, organizationId: string) => Promise<ManagerPrincipal>;
  readonly writeToRoom: RoomWriter;
  readonly note?: NoteFailure;
}) {
  const { root, authorize, writeToRoom, note = oncePerCause() } = options;
  const path = join(root, SUBSCRIPTIONS_FILE);
  const withFile = createQueueLock();
  const readRows = async () => listOf(await readJsonFile(path)).map(fieldsOf);
  /**
   * The reports of the day that were there within the last hour, by subscriber. For these the room need
   * not be loaded.
   */
  const published = new Map<string, readonly KnownReport[]>();
  let isTicking = false;

  async function identify(request: Request, organizationId: string) {
    const principal = await authorize(request, organizationId);
    const { userId, organizationRole } = principal;
    if (!userId || principal.organizationId !== organizationId || !isRole(organizationRole)) {
      throw refusal(403, 'Authenticated organizational membership required');
    }
    if (!isOwnOrigin(request)) throw refusal(403, 'Cross-origin scheduler change denied');
    const isOwnRow = (row: Readonly<Record<string, unknown>>): boolean =>
      row.organizationId === organizationId && row.userId === userId;
    return { userId, isOwnRow };
  }

  async function get(request: Request, organizationId: string) {
    const { isOwnRow } = await identify(request, organizationId);
    const row = (await withFile(path, readRows)).find(isOwnRow);
    return {
      enabled: row?.enabled === true,
      timeZone: textOf(row?.timeZone) || DEFAULT_TIME_ZONE,
      slots: listOf(row?.slots),
      backgroundMode,
      voiceMode: 'on-demand-approved-vesk',
    };
  }

  async function put(request: Request, organizationId: string, body: unknown) {
    const { userId, isOwnRow } = await identify(request, organizationId);
    const schedule = scheduleOf(body);
    await withFile(path, async () => {
      const others = (await readRows()).filter((row) => !isOwnRow(row));
      await replaceFile(path, JSON.stringify([...others, { ...schedule, organizationId, userId }]));
    });
    const { enabled, timeZone, slots } = schedule;
    return { ok: true, enabled, timeZone, slots, backgroundMode };
  }

  /** False when the report is there already, or was there and has been deleted. */
  async function publish(subscriber: Subscriber, mode: ScheduledMode, day: string, now: Date) {
    const { organization, userId, role, schedule } = subscriber;
    const { id, name } = organization;
    const entityId = await reportId(id, userId, day, mode);
    const order = {
      organizationId: id,
      actor: 'wovent-scheduler',
      conflict: 'Encrypted organization workspace changed',
    };
    return writeToRoom(order, ({ ops, standing }) => {
      const reports = reportsForUser({ ops, standing }, userId);
      const isDue = dueModes(schedule, reports, now, userId).includes(mode);
      const present = getRecord(ops, 'ai-report', entityId);
      const isTaken = present && isReportIdTaken(standing, present, userId);
      if (!isDue || isTaken) return { changes: [], answer: false };
      // A briefing stays in the log for good. A full one has to be given up.
      if (isNearlyFull({ ops })) throw refusal(413, 'The organization is nearly full');
      const { timeZone } = schedule;
      const workspace = { id, name, ops, standing };
      const report = composeReport({ workspace, role, userId, mode, now, timeZone });
      const patch = reportValues(report, true);
      return { changes: [{ entityType: 'ai-report', entityId, patch }], answer: true };
    });
  }

  async function serve(subscriber: Subscriber, now: Date, summary: TickSummary): Promise<void> {
    const { organization, userId, schedule } = subscriber;
    const key = `${organization.id}:${userId}`;
    const day = localDay(now, schedule.timeZone);
    const seenAt = now.getTime();
    const known = (published.get(key) ?? []).filter(
      (report) => report.values.day === day && seenAt - report.seenAt < KNOWN_FOR_MS,
    );
    published.set(key, known);
    for (const mode of dueModes(schedule, known, now, userId)) {
      if (await publish(subscriber, mode, day, now)) summary.generated += 1;
      known.push({ values: { requestedBy: userId, day, mode }, seenAt });
    }
  }

  async function pass(now: Date): Promise<TickSummary> {
    const summary = { checked: 0, generated: 0, errors: 0, disabled: 0 };
    const rows = await withFile(path, readRows);
    if (rows.length === 0) return summary;
    const { orgs, users } = (await readAccountFile(root)).accounts;
    for (const row of rows) {
      const userId = textOf(row.userId);
      const organization = organizationById(orgs, textOf(row.organizationId));
      const user = userById(users, userId);
      const role = organization && memberByUserId(organization.members, userId)?.role;
      const isSubscribed = row.enabled === true && user && !user.mustChangePassword;
      if (!isSubscribed || !organization || !isRole(role)) {
        summary.disabled += 1;
        continue;
      }
      try {
        await serve({ organization, userId, role, schedule: validateSchedule(row) }, now, summary);
        summary.checked += 1;
      } catch (error) {
        note(`Wovent report scheduler: organization ${organization.id}, member ${userId}:`, error);
        summary.errors += 1;
      }
    }
    return summary;
  }

  async function tick(now = new Date()): Promise<TickSummary | { readonly busy: true }> {
    if (isTicking) return { busy: true };
    isTicking = true;
    try {
      return await pass(now);
    } finally {
      isTicking = false;
    }
  }

  return { get, put, tick, reportId };
}

type ReportScheduler = ReturnType<typeof createReportScheduler>;

export const createReportScheduleRoute = (scheduler: ReportScheduler): Route =>
  route({
    path: '/api/ai/orgs/{organizationId}/reports/schedule',
    methods: ['GET', 'POST'],
    otherMethods: { refuse: 'Unsupported report scheduling method' },
    // The scheduler itself asks who calls, and from which page.
    guards: [guard.ownerLocal('Owner-local report scheduler only')],
    body: { limit: 4096 },
    serve: ({ request, ids: { organizationId }, body }) =>
      request.method === 'GET'
        ? scheduler.get(request, organizationId)
        : scheduler.put(request, organizationId, body),
  });
