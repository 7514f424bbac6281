// The page's client of the node's report scheduler. A schedule is always stored in the workspace too,
// so that the page can follow it when the node doesn't.

import { fieldsOf } from '../common/fields.js';
import { isUuidInAnyCase } from '../common/identifiers.js';
import { type Infer, is } from '../common/shapes.js';
import { cutText, messageOf } from '../common/text.js';
import type { AccountApi, Commit } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { type ReportSchedule, validateSchedule } from './reporting-engine.js';

const ON_NODE = 'owner-local-server';

const NodeSchedule = is.object({
  backgroundMode: is.oneOf(ON_NODE),
  enabled: is.boolean,
  timeZone: is.optional(is.text()),
  slots: is.list(is.anything),
});

export type ScheduleState = Omit<Infer<typeof NodeSchedule>, 'backgroundMode'> & {
  readonly backgroundMode: typeof ON_NODE | 'unavailable';
};

/** What belongs to one member in one organization, and whether they are still the present ones. */
interface Own {
  readonly isCurrent: () => boolean;
}

export function createReportScheduleBridge(options: {
  readonly workspace: () => { readonly id: string } | null;
  readonly getUser: () => { readonly id: string } | null;
  readonly request: AccountApi['request'];
  readonly commit: Commit;
  readonly now?: () => number;
}) {
  const { workspace, getUser, request, commit, now = Date.now } = options;
  let remembered: (Own & { state: ScheduleState; at: number }) | undefined;
  let reading: (Own & { state: Promise<ScheduleState> }) | undefined;
  let saves = 0;

  const state = (): ScheduleState | null => (remembered?.isCurrent() ? remembered.state : null);

  function identify() {
    const [organizationId, userId] = [workspace()?.id, getUser()?.id];
    if (!isUuidInAnyCase(organizationId) || !isUuidInAnyCase(userId)) {
      throw new Error('An authenticated Wovent organization is required');
    }
    const isCurrent = rememberMember({ workspace, account: () => ({ user: getUser() }) });
    return {
      isCurrent,
      userId,
      path: `/api/ai/orgs/${organizationId}/reports/schedule`,
      requireUnchanged(): void {
        if (!isCurrent()) {
          throw new Error('Organization changed before reporting schedule was saved');
        }
      },
    };
  }

  async function read(): Promise<ScheduleState> {
    const { isCurrent, path, requireUnchanged } = identify();
    const savesBefore = saves;
    const answer = await request(path);
    requireUnchanged();
    if (!NodeSchedule(answer)) throw new Error('Wovent report scheduler did not confirm its state');
    // A read that began before a save and ends after it would bring the old schedule back.
    if (saves === savesBefore) remembered = { isCurrent, state: answer, at: now() };
    return state() ?? answer;
  }

  async function refresh(maxAgeMs = 120_000): Promise<ScheduleState> {
    const { isCurrent } = identify();
    const isFresh = remembered?.isCurrent() && now() - remembered.at < maxAgeMs;
    // After a failed save only the node knows what it goes by.
    if (isFresh && remembered?.state.backgroundMode === ON_NODE) return remembered.state;
    if (reading?.isCurrent()) return reading.state;
    const own = { isCurrent, state: read() };
    reading = own;
    try {
      return await own.state;
    } finally {
      if (reading === own) reading = undefined;
    }
  }

  /** Gives the node a schedule. When it doesn't confirm that, the answer says why. */
  async function hand({ enabled, timeZone, slots }: ReportSchedule): Promise<string> {
    const { isCurrent, path, requireUnchanged } = identify();
    let failure = '';
    try {
      const answer = fieldsOf(await request(path, 'POST', { enabled, timeZone, slots }));
      if (answer.ok !== true || answer.backgroundMode !== ON_NODE || answer.enabled !== enabled) {
        throw new Error('Server did not confirm the durable schedule');
      }
    } catch (error) {
      failure = cutText(messageOf(error), 180) || 'Background scheduler unavailable';
    }
    requireUnchanged();
    saves += 1;
    remembered = {
      isCurrent,
      at: now(),
      state: failure
        ? { enabled: false, slots: [], backgroundMode: 'unavailable' }
        : { enabled, timeZone, slots, backgroundMode: ON_NODE },
    };
    return failure;
  }

  async function save(input: unknown) {
    const { userId } = identify();
    const schedule = validateSchedule(input);
    const { enabled } = schedule;
    const failure = await hand(schedule);
    const speakOnArrival = fieldsOf(input).speakOnArrival === true;
    const config = { ...schedule, requestedBy: userId, speakOnArrival };
    const isStored = await commit('ai-report-config', userId, config);
    return {
      backgroundEnabled: !failure && enabled,
      backgroundConfirmed: !failure,
      localEnabled: enabled,
      message: failure
        ? `${isStored ? 'Encrypted in-app schedule saved; b' : 'B'}ackground scheduling unavailable: ${failure}`
        : 'Authenticated owner-local scheduler saved; server must remain running',
    };
  }

  return { read, hand, save, refresh, state, backgroundEnabled: () => state()?.enabled === true };
}
