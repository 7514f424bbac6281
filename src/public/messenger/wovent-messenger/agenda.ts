// Scheduled meetings: ordinary events of the workspace that carry the id of their room.

import { isUuid } from '../../common/identifiers.js';
import { compareTexts, cutText, textOf } from '../../common/text.js';
import { historyOf, itemsByType, type WorkspaceOperation } from '../../log/core.js';
import { deviceTime, FOUR_DIGIT_YEAR } from '../../ui/device-time.js';
import { icon } from '../../ui/icons.js';
import { html, type Markup } from '../../ui/markup.js';
import type { Commit, LocalWorkspace } from '../../ui/page.js';
import { MOST_PARTICIPANTS } from '../meeting-limits.js';
import type { Surroundings } from '../surroundings.js';

const LONGEST_TITLE = 100;
const SHOWN_MEETINGS = 9;
/** Whoever is late can still join a meeting that began this long ago. */
const LONG_MEETING_MS = 2 * 60 * 60 * 1000;
/** The time zone that is the furthest behind. */
const MOST_MS_BEHIND_UTC = 12 * 60 * 60 * 1000;

export const SCHEDULE_FORM = 'woventScheduleMeeting';

/**
 * Whose clock shows a meeting's time, since the record has no time zone. Only the operation that plans a
 * meeting has the time together with its maker's name.
 */
function clockOf(changes: readonly WorkspaceOperation[]): string {
  const { patch = {} } = changes.findLast(({ patch = {} }) => Object.hasOwn(patch, 'time')) ?? {};
  const name = textOf(patch.owner);
  return name === '' ? 'the clock of whoever set the time' : `${name}’s clock`;
}

/**
 * The next meetings: those from the device's today on, and those that may still lie ahead by the clock of
 * whoever set their time. It can be yesterday there.
 */
function upcomingMeetings({ ops }: LocalWorkspace, now = Date.now()) {
  const today = deviceTime(new Date(now)).slice(0, 10);
  const whereItIsEarliest = new Date(now - MOST_MS_BEHIND_UTC).toISOString().replace('T', ' ');
  const meetings = itemsByType(ops, 'event')
    .filter(({ values }) => isUuid(values.woventMeetingRoomId))
    .map(({ id, values }) => ({
      id,
      title: textOf(values.title) || 'Meeting',
      when: `${textOf(values.date)} ${textOf(values.time)}`,
      roomId: textOf(values.woventMeetingRoomId),
    }))
    .sort((first, second) => compareTexts(first.when, second.when));
  // Where there are too many, those of the last day must not take the place of today's, and this morning's
  // not that of tonight's.
  const ofToday = meetings.filter(({ when }) => when.startsWith(today));
  const begun = deviceTime(new Date(now - LONG_MEETING_MS)).replace('T', ' ');
  const toCome = ofToday.filter(({ when }) => when >= begun);
  const over = ofToday.filter(({ when }) => when < begun).reverse();
  const others = meetings.filter(
    ({ when }) => !when.startsWith(today) && when >= whereItIsEarliest,
  );
  const shown = new Set([...toCome, ...over, ...others].slice(0, SHOWN_MEETINGS));
  return meetings.filter((meeting) => shown.has(meeting));
}

export function renderAgenda(workspace: LocalWorkspace, isFolded: boolean): Markup {
  const changesOf = historyOf(workspace.ops);
  const rows = upcomingMeetings(workspace).map(
    ({ id, title, when, roomId }) => html`<li class="row" data-key="${id}">
      <span class="symbol">${icon('event')}</span>
      <span><b>${title}</b><small class="muted"><time>${when}</time> by ${clockOf(changesOf('event', id))}</small></span>
      <button type="button" data-icon="video" data-messenger-join-room="${roomId}" aria-label="Join meeting: ${title}, ${when}">Join meeting</button>
    </li>`,
  );
  return html`<details class="fold meeting-agenda" ${!isFolded && html`open`}>
    <summary><h2>Scheduled meetings</h2>${rows.length > 0 && html`<span class="badge number">${rows.length}</span>`}</summary>
    <details class="meeting-plan">
      <summary>Plan a meeting</summary>
      <form id="${SCHEDULE_FORM}" class="meeting-schedule">
        <label class="field">
          <span>Title</span>
          <input name="title" required maxlength="${LONGEST_TITLE}" placeholder="Project team meeting" autocomplete="off" />
        </label>
        <label class="field"><span>Date</span><input type="date" name="date" ${FOUR_DIGIT_YEAR} required /></label>
        <label class="field"><span>Time</span><input type="time" name="time" required /></label>
        <p class="muted">Up to ${MOST_PARTICIPANTS} people can take part.</p>
        <button>Schedule encrypted organization meeting</button>
      </form>
    </details>
    ${rows.length > 0 ? html`<ul class="rows">${rows}</ul>` : html`<p class="muted">No meetings have been scheduled yet.</p>`}
  </details>`;
}

export async function scheduleMeeting(
  form: HTMLFormElement,
  { workspace, account, notify, commit }: Surroundings & { readonly commit: Commit },
): Promise<void> {
  const [active, user] = [workspace(), account().user];
  if (!active || !user) throw new Error('Sign in to schedule a meeting');
  const fields = new FormData(form);
  const title = cutText(textOf(fields.get('title')).trim(), LONGEST_TITLE);
  const [date, time] = [textOf(fields.get('date')), textOf(fields.get('time'))];
  if (title === '' || !/^\d{4}-\d\d-\d\d$/.test(date) || !/^\d\d:\d\d$/.test(time)) {
    throw new Error('Meeting title, date and time required');
  }
  const saving = commit('event', crypto.randomUUID(), {
    title,
    date,
    time,
    status: 'open',
    eventType: 'meeting',
    woventMeetingRoomId: crypto.randomUUID(),
    notes: 'Organization members only; WebRTC media requires an online connection.',
    owner: user.displayName,
    source: 'wovent-encrypted-meeting-scheduler',
  });
  form.reset();
  if (await saving) {
    notify('Meeting scheduled; members will see the room in the organization calendar');
  }
}
