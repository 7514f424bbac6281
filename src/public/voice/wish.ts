// What somebody wants of VESK, as far as it doesn't simply answer.
//
// VESK carries out an order that says nothing else, such as "Stop everything, please". With any other word it is
// about something else, as in "Stop it, Leo, I'm on the phone", and gets an answer.

import { NAME, type Organization, wordsWithoutNames } from './organization-names.js';
import { classifyVESKManagerIntent } from './vesk-manager-intent.js';
import { NAME_SPELLINGS } from './vesk-name.js';
import { asksForReport } from './vesk-voice-routing.js';

export type Wish = 'stop' | 'silence' | 'monitor' | 'status' | 'report' | 'answer';

const COURTESY = `hey|hi|hello|ok|okay|no|oh|uh|um|just|please|now|thanks?|thank you|(?:can|could|will|would) you|${NAME_SPELLINGS.join('|')}`;
const PLACE = `(?:(?:the|our|this) )?(?:${NAME}|organi[sz]ation)`;

const ALL = `(?:(?:all|of|the|our|your|ai|automatic|autonomous|continuous|${NAME}) )*`;
const WORK = '(?:everything|work|working|employees|what you(?:re| are) doing)';
const MONITORING = '(?:monitoring|management|ai|yourself)';

/** Recognizes a text that consists of an order and the courtesies around it. */
const nothingBut = (order: string): RegExp =>
  new RegExp(`^ (?:(?:${COURTESY}|${PLACE}) )*(?:(?:${order}) )+(?:(?:${COURTESY}) )*$`);

const STOP = nothingBut(
  '(?:sto+p+|halt)(?: (?:it|that|this))?|' +
    `(?:(?:stop|halt|pause|end|cancel|shut down) ${ALL}${WORK}|shut ${ALL}${WORK} down|` +
    `(?:stop|pause|end|disable|(?:turn|switch|shut) (?:off|down)) ${ALL}${MONITORING}|` +
    `(?:turn|switch|shut) ${ALL}${MONITORING} (?:off|down))` +
    `(?: (?:(?:at|in|for|of) )?(?:us|${PLACE}))?`,
);
const SILENCE = nothingBut(
  '(?:be |that (?:is )?)?(?:quiet|silent|enough)|silence|hush|shut up|mute|never ?mind|' +
    'stop (?:talking|speaking|reading)|(?:cancel|forget)(?: (?:it|that))?',
);
/** The words of which requests for a status, a briefing or the monitoring consist. */
const ABOUT_WORK = new RegExp(
  `^ (?:(?:${COURTESY}|${NAME}|what|how|is|are|i|we|want|need|can|have|id|like|give|show|tell|read|check|` +
    'me|us|an?|all|the|our|this|of|for|on|in|at|to|today|again|every|day|morning|week|' +
    'organi[sz]ation|ai|employees|workforce|missions|status|progress|work|tasks|doing|going|' +
    'reports?|briefings?|daily|update|summary|start|enable|turn|activate|monitor(?:ing)?|' +
    'manage(?:ment)?|automatic(?:ally)?|autonomous(?:ly)?|continuous(?:ly)?) )+$',
);

function wishIn(request: string, organizations: readonly Organization[]): Wish {
  const text = wordsWithoutNames(request, organizations);
  if (STOP.test(text)) return 'stop';
  if (SILENCE.test(text)) return 'silence';
  if (!ABOUT_WORK.test(text)) return 'answer';
  // "How are the missions going?" asks for the same as "How is the mission going?".
  const intent = classifyVESKManagerIntent(request.replaceAll(/\bmissions\b/gi, 'mission'));
  if (intent === 'monitor' || intent === 'status') return intent;
  return asksForReport(request) ? 'report' : 'answer';
}

/** Whether it is an order without any name. No organization takes "Stop everything" away by being called so. */
export const isPlainOrder = (request: string): boolean => wishIn(request, []) !== 'answer';

/** @param organizations the member's own, whose names an order can have */
export const wishOf = (request: string, organizations: readonly Organization[]): Wish =>
  wishIn(request, isPlainOrder(request) ? [] : organizations);
