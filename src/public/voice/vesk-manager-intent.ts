// Recognizes requests for the organization manager among what is said to VESK.

import { textOf } from '../common/text.js';
import { plain } from './organization-names.js';
import { HELPING_VERB, LEAD_IN, QUESTION_WORD } from './request-words.js';
import { stopIn } from './stop-order.js';
import { NAME_SPELLINGS } from './vesk-name.js';

export type ManagerIntent = 'stop' | 'monitor' | 'status' | 'work';

const MAX_LENGTH = 1800;

const ADDRESS = new RegExp(`^(?:hey[\\s,]+)?(?:${NAME_SPELLINGS.join('|')})[\\s,:.-]*`);

/** A pattern for any of the phrases, as whole words. */
const any = (...phrases: readonly string[]): string => `\\b(?:${phrases.join('|')})\\b`;

const STANDING = 'automatic|autonomous|continuous|monitoring|management|manage';
const START_OF_QUESTION = "what's|what is|how's|how is|how are|show|give me|check";
const PROGRESS = 'mission|workforce|employees?|assigned work|progress|task status|status|work done';
const NEEDED =
  'employee|specialist|expert|team|report|document|proposal|plan|budget|software|website';

const LEAD_INS = any(
  'please|can you|could you|would you|i need you to|i want you to|we need you to',
  "go ahead and|you should|let's|let us",
);
const WORK = any(
  'create|build|draft|prepare|organize|coordinate|delegate|assign|run|complete|finish|fix',
  'implement|develop|research|investigate|audit|train|staff|hire|recruit|manage|handle',
  'take care of|set up|schedule|make|produce|generate|review|test|deploy|update|automate',
);
const QUALIFIED_WORK = any(
  'assign|delegate|coordinate|run|audit|build|implement|fix|test|review|organize|manage|complete',
);

const START = any('enable|start|turn on|activate');
/** Phrases in which "management" doesn't ask for the automatic management. */
const MEETING =
  'management (?:meeting|call|course|training|session|workshop|review|plan|report|team)';
const ASKING = [
  'please|kindly|now|ok|okay|yes|so|just|also|go ahead and',
  "(?:can|could|would|will) you|(?:i|we) (?:need|want|would like) (?:you )?to|(?:i|we)'d like (?:you )?to",
  "you (?:should|can|may)|let's|let us|(?:it's |it is )?time to",
].join('|');
/** A sentence up to its first negation, as in "Please don't assign an employee". */
const NOT_REFUSED =
  "(?:^|[.!?]\\s+)(?:(?!\\b(?:not|never|cannot|without)\\b|n't\\b|\\bdont\\b)[^.!?])*";
/**
 * Where a request may begin: at a clause of a sentence that has no negation before it, after words
 * that only introduce a request. Starting the automatic management hires employees and grants
 * permissions, so neither a question about it nor a refusal may start it.
 */
const REQUEST = `${NOT_REFUSED}(?<=^|[.!?,;\u2013-]\\s*|\\b(?:and|then) )(?:(?:${ASKING})[\\s,:]+)*`;

// The first rule that holds decides: "stop automatic management" must never read as a start.
const RULES: readonly (readonly [intent: ManagerIntent, pattern: RegExp])[] = (
  [
    [
      'stop',
      `${any('stop|disable|turn off|pause')}.{0,70}${any(STANDING, 'organization workflows?')}`,
    ],
    ['stop', any('stop managing|stop monitoring|stop autonomous management')],
    ['monitor', `${REQUEST}${START}.{0,70}(?!\\b${MEETING})${any(STANDING)}`],
    [
      'monitor',
      `${REQUEST}${any('monitor|manage')}\\s+(?:(?:this|our|the) )?organization\\s+${any('automatically|autonomously|continuously')}`,
    ],
    ['status', `^${any('status')}`],
    ['status', `^${any(START_OF_QUESTION)}.{0,110}${any(PROGRESS)}`],
    ['work', `^(?:${LEAD_INS}\\s+)?${WORK}`],
    [
      'work',
      `^(?:i|we) (?:need|want)\\s+(?:an?|some|new|another|more)\\s+(?:new\\s+)?(?:ai\\s+)?${any(NEEDED)}`,
    ],
    ['work', `${NOT_REFUSED}${any('assign (?:an? )?(?:ai )?(?:team|employee|specialist)')}`],
    ['work', `${NOT_REFUSED}${any('create (?:a )?custom (?:ai )?employee')}`],
    ['work', `${NOT_REFUSED}${any('you handle (?:the )?(?:team|employees|workforce)')}`],
    ['work', `^${any('under|within|for|in|at|regarding')}.{0,260}${QUALIFIED_WORK}`],
  ] as const
).map(([intent, pattern]) => [intent, new RegExp(pattern)]);

const intentIn = (text: string, isWanted: (intent: ManagerIntent) => boolean) =>
  RULES.find(([intent, pattern]) => isWanted(intent) && pattern.test(text))?.[0] ?? null;

/** What was said to VESK, as the rules read it; empty when it is too long for an order. */
function orderIn(utterance: unknown): string {
  // Keyboards and recognizers write "what's" with either apostrophe.
  const text = textOf(utterance)
    .trim()
    .toLowerCase()
    .replaceAll('\u2019', "'")
    .replace(ADDRESS, '');
  return text.length > MAX_LENGTH ? '' : text;
}

/** What the manager is asked for, or null when the request is not for it. */
export const classifyVESKManagerIntent = (utterance: unknown): ManagerIntent | null =>
  intentIn(orderIn(utterance), () => true);

/** "Switch monitoring on" and "Resume monitoring", beside "Turn on monitoring", which the rules know. */
const SWITCHED_ON =
  /\b(?:(?:switch on|resume|restart)(?= (?:\S+ ){0,2}monitoring\b)|(?:turn|switch)(?= (?:\S+ ){0,2}monitoring (?:back )?on\b))/g;

/** What an order to start the monitoring may speak of. */
const OF_MONITORING = [
  'monitoring|(?<=(?:automatic|autonomous|continuous) (?:\\S+ ){0,2})management|workforce|workflows?|mode|reviews?|automatic|autonomous|continuous|internal|ai|work',
  '(?:automatic|autonomous|continuous)(?:al)?ly|everything|all|us|the|our|your|this|my|whole|entire|and|of|for|in',
  'organi[sz]ation|company|business|club|association|family|team|projects?|tasks?|deadlines?|records?',
  'again|back|on|now|today|please|thanks|thank you',
].join('|');
/**
 * Monitoring hires employees, whom nobody can dismiss. So only an order that speaks of nothing else starts it,
 * and neither "Start monitoring the ice" nor "Start a letter to the management" or "Start monitoring? No".
 */
const STARTS_MONITORING = new RegExp(
  `(?:^|[.!?] )(?:(?:${ASKING})[ ,:]+)*(?:${START}|monitor|manage)(?:,? (?:${OF_MONITORING}))+ ?(?:[.!]|[?!]*$)`,
);

const POLITELY = '(?:can|could|will|would) you\\b';
const ASKS_FOR_WORDS = new RegExp(
  `^\\W*(?:(?:hey|hi|hello|${NAME_SPELLINGS.join('|')})\\W+)*(?:thanks?|good|${LEAD_IN}(?:` +
    `(?:(?:at|by|for|from|in|on|to|under|with) )?${QUESTION_WORD}|(?!${POLITELY})${HELPING_VERB}|` +
    '(?:give|show|tell) (?:me|us)|write (?:an?|me|us)|describe|explain|help|know|list|suggest|translate))\\b',
);
const ORDERS_POLITELY = new RegExp(`\\b${POLITELY}`);

/**
 * Whether a request may be for more than words, as "Add milk to the shopping list" and "Tell Anna that we are
 * late". VESK can only answer those, and a language model may claim that it is done.
 */
export function asksToAct(request: string): boolean {
  const text = plain(request);
  const isQuestion = /\?\W*$/.test(text) && !ORDERS_POLITELY.test(text);
  return !isQuestion && !ASKS_FOR_WORDS.test(text);
}

/** "Make a quiz with questions such as: what is a jib?", but not "Make sense?" and "Train times to Berlin?" */
const ORDERS_A_TEXT = new RegExp(
  `^(?:${LEAD_INS}\\s+)?${WORK} (?:an?|the|our|my|me|us|all|some|new)\\b`,
);

const NOBODY = '(?:no|none|nobody|nothing)\\b(?!-)';
/** "Hire nobody", "Make sure that no one is hired" and "For now, don't assign anyone". */
const REFUSES_WORK = new RegExp(
  `^(?:${LEAD_INS}\\s+)?${WORK} (?:sure (?:that )?(?:not\\b|${NOBODY})|${NOBODY})|` +
    `^${any('under|within|for|in|at|regarding')}(?:(?!${WORK}).)*(?:n't|\\b(?:dont|not|never|${NOBODY}))[^,.:;!?]* ${QUALIFIED_WORK}`,
);

/**
 * The same, for what a person says: every ordinary way to say stop counts, and no sentence that merely
 * speaks of stopping, such as "How do I stop monitoring?" or "Draft a plan to pause the automatic
 * payments". Whoever stops one thing alone is told how far the work is, since the manager can only stop
 * everything. A question begins no work.
 */
export function managerIntentOf(utterance: unknown): ManagerIntent | null {
  const stop = stopIn(utterance);
  if (stop) return stop === 'everything' ? 'stop' : 'status';
  // "How are the missions going?" asks for the same as "How is the mission going?".
  const text = orderIn(utterance)
    .replaceAll(/(\s)\s+/g, '$1')
    .replaceAll(/\bmissions\b/g, 'mission')
    .replaceAll(SWITCHED_ON, 'start');
  const startsMonitoring = STARTS_MONITORING.test(text);
  const intent = intentIn(
    text,
    (each) => each !== 'stop' && (each !== 'monitor' || startsMonitoring),
  );
  if (intent === 'work' && REFUSES_WORK.test(text)) return null;
  return intent === 'status' || ORDERS_A_TEXT.test(text) || asksToAct(text) ? intent : null;
}
