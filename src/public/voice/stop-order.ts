// Recognizes an order to stop, in the words of everyday life, and whether it means everything.

import { textOf } from '../common/text.js';
import { NAME_SPELLINGS } from './vesk-name.js';

const oneOf = (...phrases: readonly string[]): string => `(?:${phrases.join('|')})`;

/** "For two weeks", "over the weekend", "a minute". */
const SPAN =
  '(?:(?:for|over) )?(?:(?:an?|one|two|three|few|couple|some|\\d+|of|the|this|next|rest|whole) ){0,4}(?:sec(?:ond)?|minute|hour|day|night|week|weekend|month|while|bit|moment)s?';

/**
 * The words of a reason or a date, up to the order behind it, if there is one: "We are on holiday, stop
 * everything".
 */
const UP_TO_ORDER =
  "(?:(?!(?:,| so| please) (?:(?:so|and|then|please|just|now|you|can|could|should|must|let's|kindly) )*" +
  '(?:stop|halt|quit|cease|cancel|abort|pause|freeze|hold|end|terminate|suspend|drop|kill|call|turn|switch|shut|put|leave|no more)\\b)' +
  '[^.:;!?\\n])*';

/** How a reason or a date begins. */
const REASON = oneOf(
  'until|till',
  "(?:because |since )?(?:it|this|that|you|they|i|we)(?:'s|'re|'m| is| are| am| was| were| costs?)",
);

/** What people say around the order itself. */
const AROUND = oneOf(
  ...NAME_SPELLINGS,
  'hey|hi|hello|ok|okay|oh|no|nope|yes|well|so|and|then|wait|sorry|alright|all right|actually|please',
  'thanks?(?: you)?(?: very much| a lot)?|kindly|just|now|right now|right away|immediately|at once|today|tonight',
  `for (?:now|today|tonight|good)|at the moment|already|${SPAN}`,
  'everybody|everyone|really|never mind|go ahead and',
  '(?:can|could|would|will|must|should) you|you (?:can|may|must|should|have to|need to)|(?:would you )?mind',
  "(?:i|we) (?:want|need|would like|order|told|tell|ask|said)(?: you)?(?: to)?|(?:i|we)'d like(?: you)? to",
  "let's|let us|it's time to|time to|tell",
  `${REASON} ${UP_TO_ORDER}`,
);

const DETERMINERS = oneOf(
  'all|any|each|every|of|the|this|that|these|those|your|my|our|its|their|whole|entire|current|present',
  'other|last|latest|remaining|running|queued|open|ai|automatic|autonomous|continuous|internal|background',
  'more|new|so many',
);
const PIECE = '(?:job|task|mission|assignment|order|request|review)';
const WORK = oneOf(
  `work|works|${PIECE}s|activit(?:y|ies)|things?|stuff`,
  'employees?|agents?|assistants?|specialists?|workers?|workforce|teams?|monitoring|management|automation',
  'ai|robots?|bots?|process(?:es)?|operations?',
);
/** What VESK looks through, hires and writes by itself. */
const OUTPUT = `(?:${WORK}|(?:record|note|event|project|document|sheet|form|decision|file|draft|checklist|report|receipt|result|text|question|message|suggestion)s|people|staff)`;
const DETERMINED = `(?:${DETERMINERS} ){0,5}`;
const REST = '[^.:;!?\\n]*';

/** All of the work, or nothing in particular, which may be all of it. */
const EVERYTHING = oneOf(
  `(?:all|everything|anything|it all)(?: of)?(?: it| this| that| them)?(?: (?:else|together|(?:that )?(?:you are|you're) doing))?(?! (?:${OUTPUT}|${DETERMINERS})\\b)`,
  'it|this|that|them|yourself|vesk',
  "(?:with )?(?:what|whatever)(?: (?:you're|you are|they're|they are|it's|it is))? (?:doing|working on|you do|they do)",
  `(?:with )?${DETERMINED}${WORK}`,
  `(?:with )?${DETERMINED}(?:any|each|every) ${DETERMINED}${PIECE}`,
);
/** Where, or until when, all of the work is to stop: "everything at the rowing club". */
const ALL_SOMEWHERE = `(?:everything (?:for|on)|(?:everything|(?:all|any|every|the) (?:${DETERMINERS} ){0,4}${WORK}) (?:in|at|until|till)) ${REST}`;
/** What VESK does by itself: "reviewing our notes", "hiring people", "sending me checklists". */
const OWN_WORK = oneOf(
  `(?:doing|working|writing|drafting|preparing|making|creating|adding|reviewing|checking|sending|looking)(?: (?:on|with|me|us|at|for|through))?(?: ${EVERYTHING}| ${DETERMINED}${OUTPUT}(?: (?:in|to|for) (?:me|us|(?:the|my|our) (?:workspace|organi[sz]ation|calendar|notes)))?)?`,
  `(?:monitoring|managing|hiring|bothering|bugging|disturbing|annoying|spamming|flooding|filling)(?: ${REST})?`,
);

/** One piece of work: "the last order", "this job for the regatta", "the newsletter task". */
const ONE_PIECE = oneOf(
  `(?:with )?${DETERMINED}${PIECE}(?: (?:to|for|about|on|with|of|from) ${REST})?`,
  `(?:with )?${DETERMINED}${WORK} (?:for|about|on|with) ${REST}`,
  `(?:the|that|this|my|our) (?:[\\p{L}\\p{N}'-]+ ){1,3}(?:work|${PIECE})`,
);
const ONE_ACTIVITY = oneOf(
  `(?:doing|working|writing|drafting|preparing|making|creating|researching|reviewing|checking|planning|ordering|buying|booking|paying|sending|e-?mailing|messaging|calling|contacting|asking|assigning) ${REST}`,
  `with ${REST}`,
);

/** The ways to stop something that can be named in each of them. */
const stopping = (named: string): string =>
  oneOf(
    `(?:stop|halt|quit|cease|cancel|abort|pause|freeze|hold|end|terminate|suspend|interrupt|drop|discontinue|kill) ${named}`,
    `(?:everybody|everyone|${named})(?: (?:all )?(?:(?:has|have|needs?) to|must|should|to))? stop`,
    `(?:call|turn|switch) ${named} off|(?:call|turn|switch) off ${named}|shut ${named} down|shut down ${named}`,
    `put ${named} on hold|bring ${named} to (?:a|an) (?:halt|stop|end)`,
  );

const STOP_ALL = oneOf(
  `(?:stop|halt|quit|cease) (?:${OWN_WORK}|${ALL_SOMEWHERE})`,
  stopping(EVERYTHING),
  '(?:stop|halt|freeze)(?: right)?(?: there| here)?|quit|cease|cancel|abort(?: mission)?|pause|suspend|shut down',
  '(?:hold|hang) on|hold off|stand down|back off|(?:cut|knock) it (?:out|off)|give it a rest|take a break',
  'leave (?:it|me|us|everything) (?:alone|be)|make (?:it|them|this|that) (?:all )?stop',
  "(?:that's|that is|that will be|this is|it's) (?:quite )?enough|that will do|enough(?: of (?:this|that|it))?",
  `(?:i|we) (?:don't|do not) (?:want|need) (?:any more|any|more|these|those) ${DETERMINED}${OUTPUT}`,
  `no more(?: ${DETERMINED}${OUTPUT}| of (?:this|that|it))?`,
  "(?:don't|do not) (?:do anything(?: else| more)?|continue|go on|carry on)(?: with (?:it|this|that))?",
);
const STOP_ONE = oneOf(`(?:stop|halt|quit|cease) ${ONE_ACTIVITY}`, stopping(ONE_PIECE));

/** The next words, up to a gap between two. A longer order goes before a shorter one. */
const partOf = (orders: string): RegExp =>
  new RegExp(`^(?:(${orders})|${AROUND})(?![\\p{L}\\p{N}'-])[^\\p{L}\\p{N}]*`, 'u');
const PART_OF_ALL = partOf(STOP_ALL);
const PART_OF_ANY = partOf(oneOf(STOP_ONE, STOP_ALL));
/**
 * A reason behind the order, with all that follows: "Stop everything, it's late, put it off to Monday". No
 * other words there may keep the order from being obeyed.
 */
const REASON_BEHIND = new RegExp(`^${REASON} ${REST}[^\\p{L}\\p{N}]*`, 'u');

/** A longer text is about something, whatever it begins with. */
const MAX_LENGTH = 300;

/** Whether a request consists of such parts alone, with an order among them. */
function consistsOf(part: RegExp, request: unknown): boolean {
  let rest = textOf(request)
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('\u2019', "'")
    .replaceAll(/\s+/g, ' ')
    .replace(/^[^\p{L}\p{N}]+/u, '');
  if (rest.length > MAX_LENGTH) return false;
  let hasOrder = false;
  while (rest !== '') {
    const found: RegExpExecArray | null =
      (hasOrder ? REASON_BEHIND.exec(rest) : null) ?? part.exec(rest);
    if (!found) return false;
    hasOrder ||= found[1] !== undefined;
    rest = rest.slice(found[0].length);
  }
  return hasOrder;
}

/**
 * Whether a request says nothing but that something has to stop. "What time does the bus stop?" and
 * "Don't stop" have other words too.
 */
export const isStopOrder = (request: unknown): boolean => consistsOf(PART_OF_ANY, request);

/**
 * Whether such an order names one piece of work, as "Cancel the order" does, so that the others are to go
 * on. Where it may mean everything, it does.
 */
export const stopsOneThing = (request: unknown): boolean =>
  isStopOrder(request) &&
  !consistsOf(PART_OF_ALL, request) &&
  !/\b(?:everything|anything|all|monitoring)\b/i.test(textOf(request));
