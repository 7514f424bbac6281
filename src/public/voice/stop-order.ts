// Recognizes an order to stop, in the words of everyday life, and what it is to end.
//
// It looks at both sides of each word that can mean "stop". What stands behind tells what is to stop, and what
// stands before tells whether this is an order or only speaks of stopping. A recognizer writes neither commas
// nor full stops, so the words alone decide. What may mean everything does: a stop that wasn't meant is soon
// undone, and one that was missed is not.

import { textOf } from '../common/text.js';
import { HELPING_VERB, OTHER_ORDER, QUESTION_WORD } from './request-words.js';
import { NAME_SPELLINGS } from './vesk-name.js';

/** VESK can end all that it does by itself, and its speech. Whoever names one thing gets an answer like any other. */
export type StopOrder = 'everything' | 'speech';

const oneOf = (...phrases: readonly string[]): string => `(?:${phrases.join('|')})`;

/** What people say on either side of an order. */
const ASIDE = oneOf(
  'hey|hi|hello|ok|okay|oh|no|nope|yes|well|so|and|then|but|wait|sorry|alright|all right|actually|please|pls|kindly',
  'just|now|right|immediately|at once|really|already|today|tonight|thanks?|thank you|never mind|stop',
  ...NAME_SPELLINGS,
);
const PERIOD =
  '(?:for|over|an?|one|two|three|\\d+) (?:(?:an?|the|this|next|two|three|\\d+|few|couple|of|rest|whole) )*' +
  '(?:second|minute|hour|day|night|week|weekend|month|while|bit|moment)s?';
/** An order ends where the text does, or before a time or a reason. */
const END = `(?= (?:$|${oneOf(
  ASIDE,
  'here|there|at the moment|all the time|anymore|again|until|till|before|because|since|as|or|dont',
  `for (?:now|today|tonight|good)|${PERIOD}`,
  'i|im|ive|ill|we|weve|you|he|she|it|its|they|thats|theres',
  `(?:the|my|our|this|that|there|some(?:body|one)) (?:\\S+ )?${HELPING_VERB}(?:nt)?`,
)} ))`;

const STOP = oneOf(
  'stop|(?<= mind )stopping|halt|quit|cease|cancel|abort|pause|suspend|discontinue|disable|deactivate|put an? (?:end|stop) to',
  // "Shut down the AI", "Turn it off", "Put the work on hold".
  '(?:turn|switch|shut|call) off|shut down|(?:turn|switch|shut)(?= (?:\\S+ ){1,5}off )|shut(?= (?:\\S+ ){1,5}down )',
  // "Call it off" is about an appointment.
  'call(?= (?:(?:it )?all|everything|the) (?:\\S+ ){0,2}off )',
  '(?:put|bring)(?= (?:\\S+ ){1,5}(?:on hold|on pause|to an? (?:halt|stop|end)) )',
);
/** They often mean something else, so only a request that begins with them, or names the monitoring, is an order. */
const STOP_ALL = oneOf(
  '(?<= (?:want|need|make sure) .*)stopped|(?<= make sure .*)stops|freeze|end|terminate|drop|kill|hold(?! on)|interrupt|no more|do nothing',
  '(?:i|we) (?:dont|no longer) (?:want|need)(?= (?:any|more|these|those|(?:the |this |your )?monitoring) )',
  '(?:(?:i|we) )?(?:dont|do not) (?:(?:want|need) you to )?(?:do|continue|go on|carry on|work|monitor)',
  '(?:finish|remove|get rid of)(?= (?:(?:the|this|your) )?monitoring )',
  `${oneOf(
    '(?:(?:thats|that is|that will be|this is|its|(?:i|we)(?:ve| have) had|you(?:ve| have) done|enough is) )?' +
      '(?:quite )?enough(?: of (?:it|this|that))?',
    '(?:monitoring|everything) off|(?:hold|hang) on|hold off|stand down|back off|(?:cut|knock) it (?:out|off)',
    'give it a rest|take a break|call it a day|leave (?:it|me|us|everything) (?:alone|be)',
  )}${END}`,
);
const BE_QUIET =
  'hush|shush|shut up|(?:be )?(?:quiet|silent)|silence|mute|never mind|(?:dont|do not) (?:talk|speak)';
const ORDER = new RegExp(`(?<= )(?:(?<quiet>${BE_QUIET})|${STOP_ALL}|(?<stop>${STOP}))(?= )`, 'g');

const PIECE =
  '(?:job|task|mission|assignment|order|request|review|employee|agent|assistant|specialist|worker|team|robot|bot)';
/** The words for all that VESK does, looks through, hires and writes by itself. */
const ALL_WORK = oneOf(
  'everything|everybody|everyone|anything|it|them|they|yourself|what|whatever|you|youre|are|else|off|down|hold|pause',
  'all|any|of|the|this|that|these|those|your|my|our|its|their|whole|entire|current|other|more|new|so|many',
  'remaining|running|queued|open|present|internal|background',
  'ai|organization|works?|activity|activities|things?|stuff|management|automation|workforce|staff|people',
  `${PIECE}s|(?:each|every|any) ${PIECE}|process(?:es)?|(?:operation|question|message|suggestion|result|text)s`,
  '(?:record|note|draft|checklist|report|receipt)s',
  '(?:do|work|writ|draft|prepar|mak|creat|add|send|go)ing|on|with|at|for|to|through|me|us',
);
const WATCHING =
  '(?:manag|look|watch|check|review|read|hir|bother|bugg|disturb|annoy|spy|spamm|fill)ing';
const READING_ALOUD = 'reading(?: (?:it|this|that|the report|out|loud|aloud|to me|to us))*';

/** What is to stop, by the words behind the order; the first that fits decides, and for anything else it is none. */
const OBJECTS: readonly (readonly [words: RegExp, object: StopOrder | null])[] = (
  [
    // "Stop everything from falling off the shelf".
    [' .*from \\S+ing ', null],
    [' (?:talking|speaking) ', 'speech'],
    [`(?: the)? (?:audio|voice|sound|speech|${READING_ALOUD})(?: off)?${END}`, 'speech'],
    [
      ' (?:.* )?(?:everything|monitoring|automatic|autonomous|continuous|workflows?) ',
      'everything',
    ],
    [`(?: ${ALL_WORK})*(?:${END}| ${WATCHING} )|(?: ${ALL_WORK})+ in `, 'everything'],
  ] as const
).map(([words, object]) => [new RegExp(`^(?:${words})`), object]);

/** Behind "You don't have to" and "Never", or "the last" and "a full", the word "stop" is no order. */
const NO_ORDER = new RegExp(
  ` (?:${oneOf(
    '(?:not|never|cannot|without|(?:do|does|did|wo|ca|could|would|should|must|have)nt)' +
      '(?: (?:ever|say|said)|(?: \\S+){0,4} (?:to|must|should|can))?',
    'an?|the|my|our|last|next|full|bus|pit|rest|on',
  )}) $`,
);
/** What an order can begin with. */
const ADDRESS = oneOf(
  ASIDE,
  '(?:can|could|would|will) (?:you|we|somebody|someone)|you (?:can|may|must|should|have to|need to)',
  '(?:i|we|id|wed) (?:want|need|would like|like|order|told|tell|ask) you to',
  '(?:would|do) you mind|go ahead and|i think|lets|let us',
);
const ADDRESSED = new RegExp(
  `^ (?:${ADDRESS} )*(?:(?:tell|have|make|get|(?:i|we) (?:want|need)(?! to)) (?:${ALL_WORK} )+|make sure (?:(?:${ALL_WORK}|is|has|have) )+)?$`,
);
const ASKS_OTHERWISE = new RegExp(
  `^ (?:${ADDRESS} )*(?:${QUESTION_WORD}(?:s|re)?|${HELPING_VERB}|${OTHER_ORDER}) `,
);
/** "What are you doing, stop", "Write to the club, no, wait, stop". */
const INTERRUPTS = / (?:no|wait|please|ok|okay|doing|stop) $/;
/** "Write a letter", "What should we do". */
const ORDERS_MORE = new RegExp(
  ` (?:${OTHER_ORDER} (?:an?|the|it|me|us|our|my|some)|${QUESTION_WORD} ${HELPING_VERB} (?:i|we)) `,
);

/** "Stop, is this costing money?" */
const QUESTION_BEHIND_STOP = new RegExp(`^ (?:why|who|how|${HELPING_VERB}) `);

/** A longer text is about something, whatever it begins with. */
const MAX_LENGTH = 300;

/** The words of a request without apostrophes, with one gap before and behind each. */
const wordsOf = (request: unknown): string =>
  ` ${textOf(request)
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('\u2019', "'")
    // "We're" must not become "were".
    .replaceAll("'re", ' are')
    .replaceAll("'", '')
    .replaceAll(/\bsto+p+\b/g, 'stop')
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .replaceAll(/(?<![\p{L}\p{N}])(?:uh+|um+|er+m?)(?![\p{L}\p{N}])/gu, ' ')} `.replaceAll(
    /\s+/g,
    ' ',
  );

function meaningOf(words: string, order: RegExpExecArray): StopOrder | null {
  const before = words.slice(0, order.index);
  const behind = words.slice(order.index + order[0].length);
  const { quiet, stop } = order.groups ?? {};
  const isAddressed = ADDRESSED.test(before);
  // "Stop, why are you doing that?", but not "We must cancel, who tells the members?" and "Pause is at ten"
  const question = stop === 'stop' ? QUESTION_BEHIND_STOP : /^ (?:why|who) /;
  if (stop && isAddressed && question.test(behind)) return 'everything';
  const object = OBJECTS.find(([pattern]) => pattern.test(behind))?.[1] ?? null;
  if (object === null || NO_ORDER.test(before)) return null;
  if (isAddressed) return quiet ? 'speech' : object;
  // "We are on holiday, so stop everything", but neither "When does everything stop?" nor "We had to cancel
  // everything, write to the members".
  const isOrder =
    INTERRUPTS.test(before) || !(ASKS_OTHERWISE.test(words) || ORDERS_MORE.test(behind));
  // "I'd like to end the monitoring" is as clear as "I'd like to stop".
  const isClear = stop || /^ (?:(?:the|this|your) )?monitoring /.test(behind);
  return isClear && isOrder && object === 'everything' ? object : null;
}

/** The order by which a part of a request tells VESK to stop everything. */
function stopAloneIn(part: string): RegExpExecArray | null {
  const words = wordsOf(part);
  const [order] = words.matchAll(ORDER);
  const isAddressed = order && ADDRESSED.test(words.slice(0, order.index));
  return isAddressed && meaningOf(words, order) === 'everything' ? order : null;
}

/**
 * "Please stop. My daughter pressed something.", "Who has hired them? Cancel everything!" and "Why are you still
 * hiring people, stop it", but not "Could you write a poem? End it with a joke.", "What is on tomorrow, cancel
 * that" and "Write one page, then stop".
 */
function setsStopApart(request: unknown): boolean {
  const text = textOf(request).normalize('NFKC');
  const [, before = '', mark, rest = ''] =
    /^(.*)([?.,;!])(?! (?:and )?then )(.*\p{L}.*)$/isu.exec(text) ?? [];
  const last = stopAloneIn(rest);
  const [first = ''] = text.split(/[.!]/);
  if (last?.[0] === 'stop' || stopAloneIn(first)?.[0] === 'stop') return true;
  const isClear = last?.groups?.stop || !/\b(?:can|could|will|would) you\b/i.test(before);
  return Boolean(last && mark === '?' && isClear);
}

const BEGINNING = /^.*?\bsto+p+\b.*?(?=[.,:;!?\u2013\u2014]| -|$)/isu;

/** "Stop, wrong club" and "Stop that: nobody needs it". Any reason can stand behind the mark. */
function beginsWithStop(request: unknown): boolean {
  const text = textOf(request).normalize('NFKC');
  const [beginning = ''] = BEGINNING.exec(text) ?? [];
  return stopAloneIn(beginning)?.[0] === 'stop';
}

export function stopIn(request: unknown): StopOrder | null {
  const words = wordsOf(request);
  if (words.length > MAX_LENGTH) return null;
  const orders = [...words.matchAll(ORDER)].map((order) => meaningOf(words, order));
  if (orders.includes('everything') || setsStopApart(request)) return 'everything';
  // "Stop, be quiet" says itself what is to end.
  const saysMore = orders.slice(1).some(Boolean);
  return !saysMore && beginsWithStop(request) ? 'everything' : (orders.find(Boolean) ?? null);
}

/** Whether a request that is no order to stop everything may have been meant as one. */
export function mayMeanStop(request: unknown): boolean {
  const words = wordsOf(request);
  return (
    / (?:stop|enough|cancel|pause|halt|quit) /.test(words) &&
    !ASKS_OTHERWISE.test(words) &&
    stopIn(request) !== 'everything'
  );
}

export const isStopOrder = (request: unknown): boolean => stopIn(request) !== null;
