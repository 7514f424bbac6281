// The head of the reports page, the member's reports, and one of them in full.

import { fieldsOf, listOf } from '../../common/fields.js';
import { cutText, textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { CLOSE_BUTTON } from '../../ui/dialogs.js';
import type { DrawLongList } from '../../ui/long-list.js';
import { html, type Markup } from '../../ui/markup.js';
import { UNCOUNTED } from '../reporting-engine/sections.js';
import { MISSING_BRIEFING } from './missing-briefing.js';
import { speechPlace } from './speech.js';

const MOST_CARDS = 30;
const LONGEST_EXCERPT = 220;
/** In brackets, so that splitting a text by it keeps the dates. */
const DATE = /(\d{4}-\d{2}-\d{2})/;

export const headSection = (mayAsk: boolean): Markup =>
  html`<section class="panel stack">
    <header class="section-heading introduction">
      <h2>VESK · Verbal Reports</h2>
      <p class="muted">Organization-scoped intelligence · Verified workspace records</p>
    </header>
    <p class="reports-lead introduction">
      VESK coordinates reports from your organization's actual calendar, tasks, projects, AI
      assignments and reviewed work receipts. Every spoken claim has a source reference. Unreviewed
      model responses are never presented as completed work.
    </p>
    <div class="cluster">
      <button type="button" class="primary" data-report-action="generate">Generate full briefing</button>
      ${mayAsk && html`<button type="button" data-ai-live="ask">Ask existing VESK</button>`}
      <button type="button" class="quiet" data-icon="stop" data-report-action="stop">Stop speech</button>
    </div>
    <details class="folded">
      <summary>About the voice</summary>
      <small class="muted">
        Spoken playback uses the existing approved VESK voice engine on the authorized local node only.
        If the model or RAM is unavailable, the transcript remains available; generic device voices are
        not substituted.
      </small>
    </details>
  </section>`;

function reportCard({ id, values }: MaterializedRecord): Markup {
  const transcript = textOf(values.transcript);
  return html`<article class="card" data-id="${id}" data-key="${id}" tabindex="-1">
    <header class="spread">
      <h3 class="report-mode">${textOf(values.mode) || 'Briefing'}</h3>
      <time class="muted">${textOf(values.day)}</time>
    </header>
    <p class="muted">
      ${textOf(values.sourceCount ?? listOf(values.sourceIds).length)} record references ·
      ${values.scheduled === true ? 'Scheduled' : 'On demand'}
    </p>
    <p class="card-text">${cutText(transcript, LONGEST_EXCERPT)}${transcript.length > LONGEST_EXCERPT && '…'}</p>
    <footer>
      <button type="button" data-report-action="open" aria-label="Open report: ${textOf(values.mode)}, ${textOf(values.day)}">Open report</button>
      <button type="button" class="quiet" data-icon="play" data-report-action="listen" aria-label="Listen to VESK: ${textOf(values.mode)}, ${textOf(values.day)}">Listen to VESK</button>
    </footer>
    ${speechPlace(id)}
  </article>`;
}

export const reportsSection = (
  reports: readonly MaterializedRecord[],
  longList: DrawLongList,
  missing: string,
): Markup =>
  html`<section class="stack reports-list">
    <header class="section-heading">
      <h2>My organization reports</h2>
      <p class="muted">${reports.length} saved briefings</p>
    </header>
    <p class="message error" id="${MISSING_BRIEFING}" role="status">${missing}</p>
    ${
      reports.length > 0
        ? longList({
            key: 'reports',
            items: reports,
            most: MOST_CARDS,
            others: 'reports',
            look: 'grid',
            draw: reportCard,
          })
        : html`<p class="empty" data-icon="report">
            No reports created yet. Generate your first briefing from synchronized organization records.
          </p>`
    }
  </section>`;

/** The sections of which a report counts all records, with the names of their counts. */
const COUNTS: ReadonlyMap<string, string> = new Map([
  ['Upcoming schedule', 'upcomingEvents'],
  ['Tasks requiring attention', 'openTasks'],
  ['Active projects', 'activeProjects'],
  ['Reviewed AI work receipts', 'reviewedAIReceipts'],
  ['AI results awaiting human review', 'pendingAIReceipts'],
]);

/** Whether the last of a section's items, and so each of them, had its deadline before the report's day. */
function areOverdue(items: readonly unknown[], day: string): boolean {
  const [, deadline] =
    /; deadline (\d{4}-\d{2}-\d{2})$/.exec(textOf(fieldsOf(items.at(-1)).text)) ?? [];
  return deadline !== undefined && deadline < day;
}

/** Each section lists only its first records, and the report's own words don't say so. */
function cutLine(
  section: Readonly<Record<string, unknown>>,
  { counts, day }: MaterializedRecord['values'],
): Markup | false {
  const items = listOf(section.items);
  const [name, listed] = [textOf(section.name), items.length];
  if (listed === UNCOUNTED.get(name)) {
    return html`<p class="muted">The ${listed} that changed last. There may be more:</p>`;
  }
  const all = Number(textOf(fieldsOf(counts)[COUNTS.get(name) ?? '']));
  if (!(all > listed)) return false;
  return areOverdue(items, textOf(day))
    ? html`<p class="muted">The ${listed} of ${all} that are overdue longest, without any later deadline:</p>`
    : html`<p class="muted">The first ${listed} of ${all}:</p>`;
}

export function reportInFull({ id, values }: MaterializedRecord): Markup {
  const sources = listOf(values.sourceIds).map(fieldsOf);
  const lines = textOf(values.transcript).split('\n').filter(Boolean);
  const sections = new Map(
    listOf(values.sections)
      .map(fieldsOf)
      .map((section) => [`${textOf(section.name)}.`, section]),
  );
  function paragraph(line: string): Markup {
    const section = sections.get(line);
    if (!section)
      return html`<p>${line.split(DATE).map((part) => (DATE.test(part) ? html`<time>${part}</time>` : part))}</p>`;
    return html`<h3>${line.slice(0, -1)}</h3>${cutLine(section, values)}`;
  }
  return html`${CLOSE_BUTTON}
    <p class="muted">
      ${textOf(values.organizationName)} · ${textOf(values.day)} · ${textOf(values.accessRole)} visibility
    </p>
    <div class="stack tight transcript">${lines.map(paragraph)}</div>
    <details class="fold">
      <summary>Source evidence (${sources.length})</summary>
      <ul class="rows">
        ${sources.map(
          (source) =>
            html`<li class="identifier">${textOf(source.type)} / ${textOf(source.id)}</li>`,
        )}
      </ul>
    </details>
    ${speechPlace(id)}
    <div class="actions" data-id="${id}">
      <button type="button" class="primary" data-icon="play" data-report-action="listen">Listen with VESK</button>
      <button type="button" data-icon="copy" data-report-action="copy">Copy transcript</button>
    </div>`;
}
