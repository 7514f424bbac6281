// What stands below an answer of VESK when something is left for the member to do themselves.

import { findVeskDesktop } from '../common/desktop-bridge.js';
import { fieldsOf, listOf } from '../common/fields.js';
import { textOf } from '../common/text.js';
import { whyNotBegun } from '../workforce/why-not-asked.js';
import { wantsOnlyWords } from './only-words.js';
import { plain } from './organization-names.js';
import { ADDRESS, LEAD_IN, OTHER_ORDER, WORK } from './request-words.js';
import type { NodeRequest, Reply } from './spoken-answers.js';
import { mayMeanStop, stopIn } from './stop-order.js';
import { managerIntentOf } from './vesk-manager-intent.js';

const ONLY_WRITES = 'VESK only writes texts.';

/** The first that an order speaks of decides. */
const BY_HAND: readonly (readonly [order: RegExp, notDone: string, how: string])[] = [
  [
    /\b(?:schedule|meetings?|appointments?|events?|calendar|book)\b/i,
    'It has put nothing into the calendar.',
    'To add an event, open Calendar and press “+ Event”.',
  ],
  [
    /\b(?:reminders?|remind|to-?dos?|(?:an?|new|the) tasks?)\b/i,
    'It has added no task.',
    'To add a task, open Tasks and press “+ Add task”.',
  ],
  [
    /\bshopping\b/i,
    'It has put nothing on the shopping list.',
    'To add to the shopping list, open More, Shopping & purchases.',
  ],
  [
    /\b(?:send|e-?mails?|mail|invite|notify|messages?)\b/i,
    'It has sent nothing.',
    'To write to somebody, press Email or open the messenger.',
  ],
];
const WHERE_TEXTS_ARE =
  'You find them under More, AI Workforce, among the receipts, where they wait for your review.';

/**
 * Below the manager's answer to an order, which says no more than that somebody is at work or that
 * something is missing.
 */
export function adviceOnOrder(order: string, manager: Reply): string {
  const [, ...byHand] = BY_HAND.find(([pattern]) => pattern.test(order)) ?? [];
  const places = [manager.mission && WHERE_TEXTS_ARE, ...byHand].filter(Boolean);
  return [places.length > 0 && ONLY_WRITES, ...places, whyNotBegun(manager)]
    .filter(Boolean)
    .join(' ');
}

/** "Add a task", "Remind me to call Ben" and "Send an e-mail about the meeting", which no set-up makes VESK do. */
const WANTS_DONE = new RegExp(
  `^${ADDRESS}${LEAD_IN}((?:add|put|enter|book)\\b.*|remind|send|e-?mail|mail|invite|notify|message)\\b`,
);
function howByHand(request: string): string {
  const wanted = WANTS_DONE.exec(plain(request))?.[1] ?? '';
  return BY_HAND.find(([pattern]) => pattern.test(wanted))?.[2] ?? '';
}

/** Below the manager's answer to "Start monitoring", which says only what VESK may do now. */
export const WHAT_MONITORING_DOES =
  'AI employees now review your open tasks, and what you write from now on. You find their reviews under More, AI Workforce, among the receipts. To end this, say “Stop monitoring”.';

/** "Where is my morning briefing?" and "How do I find my reports?", to which no menu leads. */
const ABOUT_BRIEFINGS = /\b(?:briefings?|(?:my|our|your|vesk'?s?|today.?s) (?:\w+ )?reports?)\b/i;
const ABOUT_REVIEWS = /\b(?:reviews?|approvals?|approve|waiting|pending)\b/i;
const ABOUT_RECORDS =
  /\b(?:due|overdue|deadlines?|tasks?|events?|appointments?|meetings?|calendar|agenda|to-?dos?|today|tonight|tomorrow|this week)\b/i;

/** "Are you done?" and "Who is working on the budget?", but not "What has to be done?" */
const ABOUT_PROGRESS = /\b(?:(?<!\bbe )done|finished|stuck|failed?|working on)\b/i;
/** "Switch to the club", of which VESK knows only the full name, and "How do I change the organization?" */
const ABOUT_SWITCHING = new RegExp(
  `^${ADDRESS}${LEAD_IN}(?:switch|change|go|take me)(?: over| back)* to |` +
    '\\b(?:switch|change)(?: to)?(?: (?:the|my|an?|other|another))* ?organi[sz]ations?[ .!?]*$',
);

function whereToHear(question: string): string {
  if (ABOUT_SWITCHING.test(plain(question))) {
    return 'To change the organization, say “Switch to” and the full name of one that you belong to.';
  }
  if (/\bmonitor(?:ing)?\b/i.test(question)) {
    return 'To have VESK look for work by itself, say “Start monitoring”. To end that, say “Stop monitoring”.';
  }
  if (ABOUT_BRIEFINGS.test(question)) return `To see your briefings in Wovent, ${wayToReports()}.`;
  if (ABOUT_REVIEWS.test(question)) return 'To hear what waits for review, say “Status”.';
  if (ABOUT_RECORDS.test(question)) return 'To hear what is due, say “Give me the briefing”.';
  return ABOUT_PROGRESS.test(question) ? 'To hear how far the AI work is, say “Status”.' : '';
}

const ABOUT_STOPPING =
  /\b(?:you|this) (?:\w+ )?stop\b|\b(?:stop|end|turn off|switch off)\b.*\b(?:everything|monitoring|all|this)\b/i;
/** "Please don't hire anybody" and "Create fewer tasks" */
const REFUSES_WORK = new RegExp(
  `^${ADDRESS}${LEAD_IN}(?:(?:dont|do not|never) ${WORK}|${WORK} (?:fewer|less|no more))\\b`,
);
/** Whether it asks how VESK is stopped, or has ordered that in words that were not understood. */
const concernsStop = (question: string): boolean =>
  mayMeanStop(question) ||
  REFUSES_WORK.test(plain(question)) ||
  (ABOUT_STOPPING.test(question) && stopIn(question) !== 'everything');
const HOW_TO_STOP = 'To end all that VESK does by itself, say “Stop everything”.';

/** VESK answers from what it was taught, and knows neither today's tasks nor what waits. */
export function adviceOnQuestion(question: string): string {
  // An order that has failed needs no word on how to give it.
  if (managerIntentOf(question)) return '';
  if (concernsStop(question)) return HOW_TO_STOP;
  const byHand = howByHand(question);
  if (byHand) return `${ONLY_WRITES} ${byHand}`;
  const elsewhere = whereToHear(question);
  return elsewhere && `VESK answers from what it was taught. ${elsewhere}`;
}

/** What may have been meant as an order, such as "By Friday, prepare the accounts", but doesn't plainly say so. */
const MAY_ORDER_WORK = new RegExp(
  `^(?!.*\\bmonitor).*\\b(?:${WORK}|analy[sz]e|begin|compare|find|look into|need|plan|put together|start|summari[sz]e|write)\\b`,
  'is',
);
const HOW_TO_ORDER =
  'To have AI employees work on something, say it as an order, such as “Prepare a plan for the summer party”.';

/** "Leave it" or "Hör auf". There are more ways to say stop than VESK knows. */
const isShout = (request: string): boolean => request.trim().split(/\s+/).length <= 3;

/** Below VESK's own answer. */
export function adviceOnAnswer(request: string): string {
  if (wantsOnlyWords(request)) return adviceOnQuestion(request);
  const elsewhere =
    howByHand(request) || (MAY_ORDER_WORK.test(request) ? HOW_TO_ORDER : whereToHear(request));
  const isStop = concernsStop(request) || (elsewhere === '' && isShout(request));
  const next = isStop ? HOW_TO_STOP : elsewhere;
  return `${ONLY_WRITES} It has changed nothing in Wovent, and sent nothing. ${next}`.trim();
}

/** Names a request that has given way to another without an answer, so that nobody has to write it again. */
export const toldUnanswered = (request: string): string => request && `Not answered: “${request}”`;

/** A word in another script than Latin. A single letter, such as "π", is not worth a line. */
const OTHER_SCRIPT = /(?:(?!\p{Script=Latin})\p{L}){2}/u;

/** A briefing with as many events or tasks as one can name. Overdue tasks leave no room there for today's. */
const FULL_BRIEFING =
  /^(?:Upcoming schedule\.(?:\n\d{4}-.*){8}|Tasks requiring attention\.(?:\n.*; (?:un)?assigned.*){8})/m;

/**
 * Below a text that can be heard. The standard voice skips what it can't say, and of an answer in
 * Russian or Chinese nothing is left but the sentence in front of it.
 */
export function adviceOnHearing(text: string): string {
  const lines = [
    FULL_BRIEFING.test(text) &&
      'Tasks or events may be missing: a briefing names at most eight of each, the earliest first. Tasks and Calendar have them all.',
    OTHER_SCRIPT.test(text) &&
      'VESK’s voice speaks English, and may leave out what is not in Latin letters. Read it here.',
  ];
  return lines.filter(Boolean).join(' ');
}

const ORDERS = new RegExp(`^${LEAD_IN}${OTHER_ORDER}\\b`);
/** Below the answer to "Switch to Choir and write an offer", which only switches. */
export const adviceOnSwitch = (order: string): string =>
  ORDERS.test(plain(order))
    ? 'Only the organization was changed. To have the rest done, say it again by itself.'
    : '';

/** On the desktop the button at the top opens the voice window, which doesn't lead to the reports. */
export const wayToReports = (): string =>
  `${
    findVeskDesktop()
      ? 'open More, Universal AI Bridge, press “Speak to VESK about AI providers”'
      : 'press VESK at the top of the page'
  } and ask for the briefing`;
const onReportsPage = (): string => `on the page with your reports in Wovent: ${wayToReports()}`;

/** "Send me the briefing every morning", "I want the report at 6:30" and "No more reports". */
const WANTS_SCHEDULE =
  /\b(?:every(?:day)?\b|each|daily|weekly|always|regular(?:ly)?|automatic(?:ally)?|from now on|no more|any ?more|(?:mon|tues|wednes|thurs|fri|satur|sun)days?|(?:at|to|by) \d)/i;

/** "Email the briefing to Ben" and "Print the report", but not "Send me the briefing". */
const WANTS_PASSED_ON = /\b(?:e-?mail|mail|forward|share|print|send(?! (?:me|us)\b))\b/i;

/** Below a briefing. VESK makes one and does nothing else, whatever was said beside that. */
export function adviceOnReport(request: string, where = onReportsPage()): string {
  const notPassedOn =
    WANTS_PASSED_ON.test(request) &&
    `Nothing was sent or printed. To pass a briefing on, press “Open report” and “Copy transcript” ${where}.`;
  const onSchedule =
    WANTS_SCHEDULE.test(request) &&
    `Only this one was made. To get briefings regularly, or to change or end that, use “Scheduled briefings” ${notPassedOn ? 'there' : where}.`;
  return [notPassedOn, onSchedule].filter(Boolean).join(' ');
}

const isUnderWay = (job: unknown): boolean =>
  ['queued', 'running'].includes(textOf(fieldsOf(job).status));

/** Only its own button can end one piece of work. */
const NOTHING_STOPPED =
  'Nothing was stopped. VESK can’t end a single piece of work, only all that it does by itself: for that, say “Stop everything”. What people have ordered ends under More, AI Workforce: cancel it under “Autonomous AI workforce” or “Scheduled AI work”. If it was ordered from VESK, take back the permission of whoever does it, under “Node permissions”.';

const CANCELLED_BY_HAND = 'To cancel an event or a task of your own, open it and press “Delete”.';

/** "Stop the morning briefing" and "Stop sending me reports every day", but not "Stop the report". */
const endsBriefings = (request: string): boolean =>
  /\bbriefings?\b/i.test(request) ||
  (/\breports?\b/i.test(request) && WANTS_SCHEDULE.test(request));

/** When this is read, VESK has fallen silent, as it does at every request. */
export const ONLY_SILENT =
  'All right. VESK’s work goes on. To end all that it does by itself, say “Stop everything”.';

/** The answer to an order to stop that leaves the work as it is; empty for any other request. */
export function answerWithoutStop(request: string): string {
  const stop = stopIn(request);
  if (stop === 'speech') return ONLY_SILENT;
  if (stop !== 'one thing') return '';
  if (endsBriefings(request)) {
    return `Nothing was stopped. To end briefings that come regularly, untick them under “Scheduled briefings” ${onReportsPage()}.`;
  }
  return ABOUT_RECORDS.test(request) ? `${CANCELLED_BY_HAND} ${NOTHING_STOPPED}` : NOTHING_STOPPED;
}

/**
 * What has stopped after VESK was told to stop, how it goes on again, and where to end the rest: stopping
 * ends monitoring and its work, and not what people have ordered.
 *
 * @param stopped the manager's answer
 */
export async function adviceOnStop(request: NodeRequest, stopped: Reply): Promise<string> {
  const goesOn = await workThatGoesOn(request, textOf(stopped.organizationId));
  return stopped.changed === true
    ? `VESK no longer looks for work by itself. To let it go on, say “Start monitoring”. ${goesOn}`
    : goesOn;
}

async function workThatGoesOn(request: NodeRequest, organizationId: string): Promise<string> {
  const read = async (route: string) =>
    fieldsOf(await request(`/api/ai/orgs/${organizationId}/${route}`).catch(() => null));
  const [status, missions, queue] = await Promise.all(
    ['telk/manager', 'autonomy', 'jobs'].map(read),
  );
  const { activeMissions } = fieldsOf(status?.manager);
  const places = [
    activeMissions !== 0 &&
      'work that was ordered from VESK (under “Node permissions”, take back the permission of whoever does it)',
    (!missions?.jobs || listOf(missions.jobs).some(isUnderWay)) &&
      'missions (cancel them under “Autonomous AI workforce”)',
    (!queue?.items || listOf(queue.items).some(isUnderWay)) &&
      'scheduled work (cancel it under “Scheduled AI work”)',
  ].filter((place) => place !== false);
  const isKnown = status?.manager && missions?.jobs && queue?.items;
  return places.length === 0
    ? 'No other AI work is under way.'
    : `What people have ordered ${isKnown ? 'goes on' : 'may go on'}: ${new Intl.ListFormat('en').format(places)}. You find these buttons under More, AI Workforce.`;
}
