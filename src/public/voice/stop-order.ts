// Recognizes an order to stop everything, in the words of everyday life.

import { textOf } from '../common/text.js';
import { NAME_SPELLINGS } from './vesk-name.js';

const oneOf = (...phrases: readonly string[]): string => `(?:${phrases.join('|')})`;

/** What people say around the order itself. */
const AROUND = oneOf(
  ...NAME_SPELLINGS,
  'hey|hi|hello|ok|okay|oh|no|nope|yes|well|so|and|then|wait|sorry|alright|all right|actually|please',
  'thanks?(?: you)?(?: very much| a lot)?|kindly|just|now|right now|right away|immediately|at once|today',
  'for (?:now|today|the moment|good)|at the moment|already|everybody|everyone|really|never mind|go ahead and',
  '(?:can|could|would|will|must|should) you|you (?:can|may|must|should|have to|need to)|(?:would you )?mind',
  "(?:i|we) (?:want|need|would like|order|told|tell|ask|said)(?: you)?(?: to)?|(?:i|we)'d like(?: you)? to",
  "let's|let us|it's time to|time to|tell",
  // The reason for it.
  "(?:because |since )?(?:it|this|that|you|they|i|we)(?:'s|'re|'m| is| are| am| was| were| costs?) [^.:;!?\\n]*",
);

const DETERMINERS = oneOf(
  'all|any|each|every|of|the|this|that|these|those|your|my|our|its|their|whole|entire|current|present',
  'other|last|latest|remaining|running|queued|open|ai|automatic|autonomous|continuous|internal|background',
);
const WORK = oneOf(
  'work|works|jobs?|tasks?|missions?|assignments?|orders?|requests?|reviews?|activit(?:y|ies)|things?',
  'employees?|agents?|assistants?|specialists?|workers?|workforce|teams?|monitoring|management|automation',
  'ai|robots?|bots?|process(?:es)?|operations?',
);
/** What is to stop: everything, what VESK does, or the work on something. */
const OBJECT = oneOf(
  `(?:all|everything|anything|it all)(?: of)?(?: it| this| that| them)?(?: (?:else|together|(?:that )?(?:you are|you're) doing))?(?! (?:${WORK}|${DETERMINERS})\\b)`,
  'it|this|that|them|yourself|vesk',
  "(?:with )?(?:what|whatever)(?: (?:you're|you are|they're|they are|it's|it is))? (?:doing|working on|you do|they do)",
  `(?:with )?(?:${DETERMINERS} ){0,5}${WORK}`,
  `(?:the|that|this|my|our) (?:[\\p{L}\\p{N}'-]+ ){1,3}(?:work|job|task|mission|assignment)`,
);
/** Where, or until when, all of the work is to stop: "everything at the rowing club". */
const ALL_SOMEWHERE = `(?:everything|(?:all|any|every|the) (?:${DETERMINERS} ){0,4}${WORK}) (?:in|at|for|on|until|till) [^.:;!?\\n]*`;
/** Work on something named, which may be anything: "working on the newsletter". */
const WORKING =
  '(?:doing|working|writing|drafting|preparing|researching|reviewing|monitoring|managing|ordering|hiring|sending)(?: [^.:;!?\\n]*)?';

const STOP = oneOf(
  `(?:stop|halt|quit|cease)(?: (?:${WORKING}|${ALL_SOMEWHERE}|${OBJECT}|with [^.:;!?\\n]*))?`,
  `(?:cancel|abort|pause)(?: ${OBJECT})?`,
  `(?:everybody|everyone|${OBJECT})(?: (?:all )?(?:(?:has|have|needs?) to|must|should|to))? stop`,
  `(?:end|terminate|suspend|interrupt|drop|discontinue|kill) ${OBJECT}`,
  `(?:call|turn|switch) ${OBJECT} off|(?:call|turn|switch) off ${OBJECT}|shut ${OBJECT} down|shut down ${OBJECT}`,
  `put ${OBJECT} on hold|bring ${OBJECT} to (?:a|an) (?:halt|stop|end)|make (?:it|them|this|that) (?:all )?stop`,
  "(?:that's|that is|that will be|this is|it's) (?:quite )?enough|enough(?: of (?:this|that|it))?|no more(?: work)?",
  "(?:don't|do not) (?:do anything(?: else| more)?|continue|go on|carry on)(?: with (?:it|this|that))?",
);

/** The next words, up to a gap between two. A longer order goes before a shorter one. */
const PART = new RegExp(`^(?:(${STOP})|${AROUND})(?![\\p{L}\\p{N}'-])[^\\p{L}\\p{N}]*`, 'u');

/** A longer text is about something, whatever it begins with. */
const MAX_LENGTH = 300;

/**
 * Whether a request says nothing but that everything has to stop. "What time does the bus stop?" and
 * "Don't stop" have other words too.
 */
export function isStopOrder(request: unknown): boolean {
  let rest = textOf(request)
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('\u2019', "'")
    .replaceAll(/\s+/g, ' ')
    .replace(/^[^\p{L}\p{N}]+/u, '');
  if (rest.length > MAX_LENGTH) return false;
  let hasStop = false;
  while (rest !== '') {
    const part = PART.exec(rest);
    if (!part) return false;
    hasStop ||= part[1] !== undefined;
    rest = rest.slice(part[0].length);
  }
  return hasStop;
}
