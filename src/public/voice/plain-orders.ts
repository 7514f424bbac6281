// Recognizes orders to begin something.
//
// Work and monitoring hire employees, whom nobody can dismiss. So they begin only with a sentence that has the
// form of an order from its first word on. Whatever else is said is answered in words, which say how to order it.

import { ADDRESS, LEAD_IN, WORK } from './request-words.js';
import { NAME_SPELLINGS } from './vesk-name.js';

const oneOf = (...phrases: readonly string[]): string => `(?:${phrases.join('|')})`;

/** "Good morning, VESK. " */
const GREETING = `(?:${oneOf(
  'hello|hi(?: there)?|dear|good (?:morning|afternoon|evening)|(?:thanks|thank you)(?: (?:so|very) much)?',
)}[ ,.!]+)*${ADDRESS}`;

/** All that an order to start the monitoring may speak of: not of the ice on the lake, for example. */
const OF_MONITORING = oneOf(
  'monitoring|management|workforce|workflows?|mode|reviews?|internal|ai|work|everything|all|us|the|our|your|this|my',
  '(?:automatic|autonomous|continuous)(?:al)?(?:ly)?|whole|entire|and|of|for|in|again|back|on|right|now|immediately|today',
  'organi[sz]ation|company|business|club|association|family|team|projects?|tasks?|deadlines?|records?',
  'please|thanks|thank you|very much',
  ...NAME_SPELLINGS,
);
const STARTS_MONITORING = new RegExp(
  `(?:^${GREETING}|[.!?] )${LEAD_IN}(?:you (?:can|may) |(?:it's )?time to )?(?:enable|start|begin|activate|resume|restart|turn|switch|monitor|manage)` +
    `(?=.* (?:monitoring|automatic|autonomous|continuous))(?:,? ${OF_MONITORING})+[ .!?]*$`,
);

/** "For the summer party, …" and, as a recognizer writes it, "For the summer party please …" */
const OCCASION = '(?:(?:under|within|for|in|at|regarding) [^.!?]*(?:, | (?=please )))?';
/**
 * "Handle this later", "Run that by me again" and, of VESK's last answer, "Make that shorter". What "this" is
 * would be unknown to whoever works on it.
 */
const THIS_ALONE =
  '(?:this|that|these|those)(?= (?:' +
  'again|another|at|by|for|in|into|later|less|longer|more|next|now|on|please|shorter|simpler|to|today|tomorrow|with' +
  ')\\b|[ ,.!?]*$)';
/**
 * Many of the verbs are nouns too, as in "Train times" and "Test results", and "Can you make cakes" is a question.
 * "Your" isn't among these words: "Finish your sentence" is about VESK's answer.
 */
const ONE_THING = oneOf(
  "an?|the|this|that|these|those|my|our|his|her|its|their|(?:(?:last|next) )?\\S+'s|all|some|any|every|each|both|new",
  '(?:two|three|four|five|\\d+)(?= \\p{L})|(?:every|some)thing (?:about|for|that|we)',
);
const ONLY_VERB = oneOf(
  'assign|automate|coordinate|create|delegate|develop|generate|hire|implement|investigate|organi[sz]e|prepare|recruit',
);
/**
 * "Draft invitations to the parents" and "Research how others do it", but neither "Research shows …" nor "Make sure
 * nobody knows about the party"
 */
const SEVERAL_THINGS =
  '(?:draft|make|research) (?!(?:is|was|has|says|shows|goes|comes|sure|it|them|this|that|these|those) )(?:\\S+ ){0,2}\\S+s (?:for|to|of|from|about|on|near|in)\\b|' +
  'research (?:how|what|where|which|who) \\S';
/** "Make sure that the totals are right", but not "Make sure that nobody is hired" */
const ASSURANCE = `make sure (?:that )?(?!.*(?:n't|\\b(?:dont|never|no|nobody|none|not|nothing))\\b)(?:${ONE_THING}|every\\S+) `;
const NEEDED = oneOf(
  'employee|specialist|expert|team|report|document|proposal|plan|budget|software|website',
);
/** "I need to finish the report tonight" leaves VESK nothing to do. */
const NOT_MYSELF = '(?<!\\b(?:need|want|like) to )';
const ORDERS_WORK = new RegExp(
  `^${GREETING}${OCCASION}${LEAD_IN}${NOT_MYSELF}${oneOf(
    `${WORK} (?:(?:me|us) )?(?!${THIS_ALONE})${ONE_THING}\\b`,
    `(?<!\\b(?:can|could) you (?:please )?)(?:${SEVERAL_THINGS}|${ONLY_VERB} (?!(?:no(?:t|ne|body|thing)?|fewer|less|to|it|them)\\b|${THIS_ALONE})[\\p{L}\\p{N}])`,
    ASSURANCE,
    `(?:i|we) (?:need|want) (?:an?|some|another|more) (?:new )?(?:ai )?${NEEDED}(?= (?:for|on|about|of|to|by|before)\\b|[.! ]*$)`,
  )}`,
  'u',
);

const TAKEN_BACK = oneOf(
  "(?<!\\bsay(?:s|ing)? )no|no thanks|wait|never ?mind|forget (?:it|that)|(?:don't|dont|do not)(?: do (?:it|that))?",
);
/** "Let's finish the list tomorrow" and "Let us organize the party ourselves". */
const PUT_OFF = oneOf(
  'later(?: on)?|(?:another|some other) time|myself|ourselves',
  "(?<!\\b(?:for|by|until) )(?:tomorrow|next \\S+)(?<=\\blet(?:'?s| us) (?!schedule ).*)",
);
/**
 * A recognizer ends a sentence where somebody stops to think, as in "Start monitoring the". But "Prepare a list of
 * what we have to pay for", "Review the terms the club agreed to" and "Draft a list of people to write to" are whole.
 */
const CUT_OFF = oneOf(
  'an?|the|my|our|and|or',
  '(?:for|to|of|with|about)(?<! (?:that|what|who|they|(?:i|we)(?! \\S+ you)) .*| \\S+ed \\S+|(?<! you) to \\S+ \\S+)',
);
/**
 * "Would you hire a student?" and, of what VESK is able to do, "Can you manage our calendar?", but neither "Would you
 * please fix the list?" nor "Would you draft a letter?"
 */
const ASKS_VESK =
  `${ADDRESS}(?:will you|would you (?!(?:draft|prepare) (?!.* or ))|(?:can|could) you (?:manage|handle|take care of|run|staff|train|hire|recruit|automate))` +
  '\\b(?!.*\\bplease\\b)';
/** "Review the contract?" and "Draft a letter. No, wait." */
const IS_UNSURE = new RegExp(
  `^${ASKS_VESK}|^(?!.*\\b(?:please|(?:can|could|will|would) you)\\b)[^.:!]*(?<!\\bok(?:ay)?)\\?|\\b(?:${TAKEN_BACK}|${PUT_OFF}|${CUT_OFF})[^\\p{L}\\p{N}]*$`,
  'u',
);

/** What people order of the manager, in so many words. */
export function plainOrderIn(request: string): 'monitor' | 'work' | null {
  const text = request.trim().toLowerCase().replaceAll('\u2019', "'").replaceAll(/\s+/g, ' ');
  if (IS_UNSURE.test(text)) return null;
  if (STARTS_MONITORING.test(text)) return 'monitor';
  return ORDERS_WORK.test(text) ? 'work' : null;
}
