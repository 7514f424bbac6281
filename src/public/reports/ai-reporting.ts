// The reports page: a member makes, reads, hears and schedules briefings. While the node's scheduler
// is not confirmed for the member, the page follows the schedule itself.

import { isOwnerOrAdmin } from '../common/roles.js';
import { messageOf, textOf } from '../common/text.js';
import type { MaterializedRecord } from '../log/core.js';
import { onActions } from '../ui/actions.js';
import { attempt, createDialog, lineWriter, type PageDialog } from '../ui/dialogs.js';
import { createLongLists } from '../ui/long-list.js';
import { isInMeeting, isOccupied } from '../ui/occupied.js';
import type { Piece } from '../ui/render.js';
import { reveal, shownAs } from '../ui/reveal.js';
import { useStyles } from '../ui/styles.js';
import { createArrivals } from './ai-reporting/arrivals.js';
import { createListening } from './ai-reporting/listening.js';
import { MISSING_BRIEFING, watchForMissing } from './ai-reporting/missing-briefing.js';
import { currentMember, type Member, type ReportingOptions } from './ai-reporting/options.js';
import { headSection, reportInFull, reportsSection } from './ai-reporting/report-markup.js';
import {
  missedSchedule,
  NODES_PART,
  nodesPart,
  otherZone,
  readScheduleForm,
  type Saved,
  SCHEDULE_FORM,
  SCHEDULE_STATUS,
  type ScheduleStatus,
  savedSchedule,
  scheduleSection,
  tickBriefingOf,
  withoutNode,
  zoneOf,
} from './ai-reporting/schedule-form.js';
import { reportId, reportValues } from './report-record.js';
import { createReportScheduleBridge, type ScheduleState } from './report-schedule-bridge.js';
import {
  composeReport,
  dueModes,
  type ReportMode,
  reportsForUser,
  type ScheduledMode,
  validateSchedule,
} from './reporting-engine.js';

useStyles('./ai-reporting.css', import.meta.url);

const VERIFYING: ScheduleStatus = {
  text: 'Verifying background schedule on the current Wovent node...',
};

/** Whoever ticks only the briefings may think that this turns them on. */
const SAVED_OFF =
  'Your schedule is saved, but automatic reporting is off, so no briefing will be made';

const reportsOf = (member: Member | null): MaterializedRecord[] =>
  member ? reportsForUser(member.workspace, member.userId) : [];

function dueFor(member: Member): readonly ScheduledMode[] {
  try {
    const saved = savedSchedule(member);
    const schedule = validateSchedule({ ...saved, timeZone: zoneOf(saved) });
    return dueModes(schedule, reportsOf(member), Date.now(), member.userId);
  } catch {
    // Nothing is due by a stored schedule that makes no sense; saving the form says what is wrong.
    return [];
  }
}

/** Writes a line directly. Drawing the page would start the next check, and this would never end. */
function writeLine(id: string, text: string): void {
  const line = document.getElementById(id);
  if (line && line.textContent !== text) line.textContent = text;
}

export function makeAIReporting(options: ReportingOptions) {
  const { commit, notify, setPage, catchUp } = options;
  const bridge = createReportScheduleBridge(options);
  const arrivals = createArrivals();
  const listening = createListening(options);
  const lists = createLongLists();
  let dialog: PageDialog | undefined;
  const missingBriefing = watchForMissing();
  let status = VERIFYING;
  let missing = '';
  let isGenerating = false;
  let checking: Promise<void> | undefined;
  /** Whether the node was asked for this member's schedule, also if they never open the page. */
  let isAsked = false;

  const ownReport = (id: string) =>
    reportsOf(currentMember(options)).find((report) => report.id === id);

  function render(): readonly Piece[] {
    const member = currentMember(options);
    return [
      { key: 'head', markup: headSection(isOwnerOrAdmin(options.getRole())) },
      { key: 'schedule', markup: scheduleSection(member ? savedSchedule(member) : {}, status) },
      { key: 'reports', markup: reportsSection(reportsOf(member), lists.draw, missing) },
    ];
  }

  /** What the node goes by, once it has the schedule that its member has saved. */
  async function scheduleOnNode(): Promise<ScheduleState> {
    const state = await bridge.refresh();
    const missed = (): ReturnType<typeof missedSchedule> => {
      const member = currentMember(options);
      return member && missedSchedule(savedSchedule(member), state);
    };
    // The node's may also be the newer one, from a device whose changes have yet to arrive here.
    const schedule = missed() && (await catchUp()) && missed();
    const failure = schedule && (await bridge.hand(schedule));
    if (failure) throw new Error(failure);
    return bridge.state() ?? state;
  }

  async function askNode(): Promise<void> {
    const member = currentMember(options);
    if (!member) return;
    const found = await scheduleOnNode().then(
      ({ enabled, slots }): ScheduleStatus => {
        if (!enabled) return { text: 'Background scheduler is off' };
        return slots.length > 0
          ? { text: 'Durable owner-local scheduler active while the Wovent node runs' }
          : { text: 'No briefing is ticked, so none will be made' };
      },
      (error: unknown) => withoutNode(error, member),
    );
    if (!member.isCurrent()) return askNode();
    writeLine(SCHEDULE_STATUS, found.text);
    writeLine(NODES_PART, nodesPart(found));
    status = found;
  }

  /** One check at a time, for which all wait. */
  function checkSchedule(): Promise<void> {
    checking ??= askNode().finally(() => {
      checking = undefined;
    });
    return checking;
  }

  async function store(mode: ReportMode, scheduled: boolean): Promise<void> {
    const member = currentMember(options);
    if (!member) throw new Error('Sign in to an authorized Wovent organization');
    const { workspace, userId, role } = member;
    const timeZone = zoneOf(savedSchedule(member));
    const report = composeReport({ workspace, role, userId, mode, timeZone });
    const { day } = report;
    const id = await reportId(workspace.id, userId, day, mode, scheduled ? undefined : Date.now());
    if (!member.isCurrent()) throw new Error('Organization or user changed while preparing report');
    const isSame = ({ values }: MaterializedRecord) => values.day === day && values.mode === mode;
    if (scheduled && reportsOf(member).some(isSame)) return;
    if (await commit('ai-report', id, reportValues(report, scheduled))) {
      notify(`Source-linked ${mode} report saved and encrypted for this organization`);
    }
    if (!scheduled || !isOccupied()) setPage('reporting');
    if (!scheduled) reveal([shownAs(id)]);
  }

  async function generate(mode: ReportMode = 'on-demand', scheduled = false): Promise<void> {
    if (isGenerating) return;
    isGenerating = true;
    try {
      await store(mode, scheduled);
    } catch (error) {
      notify(`Reporting: ${messageOf(error)}`, 'failure');
    } finally {
      isGenerating = false;
    }
  }

  async function listen(id: string): Promise<void> {
    const [member, report] = [currentMember(options), ownReport(id)];
    if (!member) notify('Sign in to listen', 'failure');
    else if (report) await listening.listen(member, report);
    else notify('Report belongs to another identity or has not synchronized', 'failure');
  }

  async function tick(): Promise<void> {
    const member = currentMember(options);
    if (isGenerating || !member || document.hidden) return;
    const { enabled, speakOnArrival } = savedSchedule(member);
    const due = enabled === true ? dueFor(member) : [];
    missing = missingBriefing.look(bridge.backgroundEnabled() ? due : []);
    writeLine(MISSING_BRIEFING, missing);
    if (enabled !== true) return;
    if (!bridge.backgroundEnabled() && due.length > 0) {
      // The node or another device may have written it while this one was away.
      await catchUp();
      const [mode] = member.isCurrent() ? dueFor(member) : [];
      if (mode) await generate(mode, true);
    }
    if (!member.isCurrent()) return;
    // The others would hear the briefing too, and after a long meeting nobody expects it any more.
    if (isInMeeting()) return arrivals.drop();
    const next = arrivals.next(member, reportsOf(member), {
      isWanted: speakOnArrival === true,
      isBusy: listening.isBusy(),
    });
    if (next) void listen(next);
  }

  /**
   * Called at intervals. Until the node has said that it makes the briefings, this page would make them too,
   * and go to each. So whoever has a schedule needn't open the page for the node to be asked: once, and again
   * before the page makes one. It may have been there before the node, or before the connection.
   */
  async function keepUp(): Promise<void> {
    const member = currentMember(options);
    const isMaking = member && !bridge.backgroundEnabled() && dueFor(member).length > 0;
    if (member && 'enabled' in savedSchedule(member) && (!isAsked || isMaking)) {
      isAsked = true;
      await checkSchedule();
    }
    await tick();
  }

  async function saveSchedule(scheduleOf: (saved: Saved) => object): Promise<void> {
    const member = currentMember(options);
    if (!member) throw new Error('Sign in to set a reporting schedule');
    const saved = await bridge.save(scheduleOf(savedSchedule(member)));
    notify(saved.backgroundConfirmed && !saved.localEnabled ? SAVED_OFF : saved.message);
    // The node's answer can take a while, and whoever has gone on to another page stays there.
    if (document.getElementById(SCHEDULE_FORM)) setPage('reporting');
    if (!saved.backgroundEnabled) await tick();
  }

  document.addEventListener('input', ({ target }) => tickBriefingOf(target));

  document.addEventListener('submit', (event) => {
    const form = event.target;
    if (!(form instanceof HTMLFormElement) || form.id !== SCHEDULE_FORM) return;
    event.preventDefault();
    const [button, line] = [form.querySelector('button'), form.querySelector('[role="alert"]')];
    if (button && line) {
      void attempt(
        button,
        lineWriter(line),
        () => saveSchedule((saved) => readScheduleForm(form, zoneOf(saved))),
        notify,
      );
    }
  });

  onActions(document, 'data-report-action', notify, {
    generate: () => generate(),
    /** Changes only the zone: what is being typed in the form stays unsaved. */
    'take-zone': () => saveSchedule((saved) => ({ ...saved, timeZone: otherZone(saved) })),
    listen,
    stop() {
      arrivals.drop();
      listening.stop();
      notify('VESK audio stopped');
    },
    open(id) {
      const report = ownReport(id);
      if (!report) throw new Error('Report unavailable');
      dialog ??= createDialog('woventReportingDialog');
      dialog.fill(`VESK · ${textOf(report.values.mode)} report`, reportInFull(report));
      dialog.open();
      listening.afterDraw();
    },
    async copy(id) {
      const report = ownReport(id);
      if (!report) throw new Error('Report unavailable');
      try {
        await navigator.clipboard.writeText(textOf(report.values.transcript));
        notify('Report transcript copied');
      } catch {
        notify('Clipboard permission not available', 'failure');
      }
    },
  });

  return {
    render,
    tick,
    keepUp,
    generate,
    stop: listening.stop,
    afterDraw(): void {
      lists.afterDraw();
      listening.afterDraw();
      void checkSchedule();
    },
    reset(): void {
      lists.reset();
      status = VERIFYING;
      isAsked = false;
      arrivals.drop();
      missing = '';
      missingBriefing.reset();
      listening.stop();
      dialog?.element.remove();
      dialog = undefined;
    },
  };
}

export type AIReporting = ReturnType<typeof makeAIReporting>;
