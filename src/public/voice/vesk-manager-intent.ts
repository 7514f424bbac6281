// Recognizes requests for the organization manager among what is said to VESK.

import { textOf } from '../common/text.js';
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
const QUALIFIED_WORK = any(
  'assign|delegate|coordinate|run|audit|build|implement|fix|test|review|organize|manage|complete',
);

const WORK = any(
  'create|build|draft|prepare|organize|coordinate|delegate|assign|run|complete|finish|fix',
  'implement|develop|research|investigate|audit|train|staff|hire|recruit|manage|handle',
  'take care of|set up|schedule|make|produce|generate|review|test|deploy|update|automate',
);

// The first rule that holds decides: "stop automatic management" must never read as a start.
const RULES: readonly (readonly [intent: ManagerIntent, pattern: RegExp])[] = (
  [
    [
      'stop',
      `${any('stop|disable|turn off|pause')}.{0,70}${any(STANDING, 'organization workflows?')}`,
    ],
    ['stop', any('stop managing|stop monitoring|stop autonomous management')],
    ['monitor', `${any('enable|start|turn on|activate')}.{0,70}${any(STANDING)}`],
    [
      'monitor',
      `${any('monitor|manage')}\\s+(?:(?:this|our|the) )?organization\\s+${any('automatically|autonomously|continuously')}`,
    ],
    ['status', `^${any('status')}`],
    ['status', `^${any(START_OF_QUESTION)}.{0,110}${any(PROGRESS)}`],
    ['work', `^(?:${LEAD_INS}\\s+)?${WORK}`],
    [
      'work',
      `^(?:i|we) (?:need|want)\\s+(?:an?|some|new|another|more)\\s+(?:new\\s+)?(?:ai\\s+)?${any(NEEDED)}`,
    ],
    [
      'work',
      any(
        'assign (?:an? )?(?:ai )?(?:team|employee|specialist)',
        'create (?:a )?custom (?:ai )?employee',
        'you handle (?:the )?(?:team|employees|workforce)',
      ),
    ],
    ['work', `^${any('under|within|for|in|at|regarding')}.{0,260}${QUALIFIED_WORK}`],
  ] as const
).map(([intent, pattern]) => [intent, new RegExp(pattern)]);

/** What the manager is asked for, or null when the request is not for it. */
export function classifyVESKManagerIntent(utterance: unknown): ManagerIntent | null {
  // Keyboards and recognizers write "what's" with either apostrophe.
  const text = textOf(utterance)
    .trim()
    .toLowerCase()
    .replaceAll('\u2019', "'")
    .replace(ADDRESS, '');
  if (text.length > MAX_LENGTH) return null;
  return RULES.find(([, pattern]) => pattern.test(text))?.[0] ?? null;
}

/** The manager refuses any other order. Its route reads no more bytes, which are 700 characters in Chinese. */
export function fitsManager(order: string): boolean {
  const { length } = order.trim();
  const bytes = new TextEncoder().encode(JSON.stringify(order)).length;
  return length >= 12 && length <= 900 && bytes <= 2150;
}
