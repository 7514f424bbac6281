// Decides where a request goes. A request can name another organization without being meant for it:
// "Prepare a plan for telling the choir that we are getting divorced" must not be stored where the whole
// choir reads it. Unless the words clearly address the other organization, the member is asked first.

import {
  anyOf,
  inLatinLetters,
  mayBeginRequests,
  type Organization,
  plain,
  shortNamesOf,
  withoutNames,
} from './organization-names.js';
import { ADDRESS, HELPING_VERB, LEAD_IN, OTHER_ORDER, QUESTION_WORD } from './request-words.js';
import { isStopOrder, stopIn } from './stop-order.js';
import { classifyVESKManagerIntent, managerIntentOf } from './vesk-manager-intent.js';
import {
  resolveVESKVoiceIntent,
  SCOUT_GROUP_NAMES,
  spokenNamesOf,
  type VoiceIntent,
} from './vesk-voice-routing.js';

export interface RoutedRequest extends VoiceIntent {
  /**
   * The request without an address before it, as in "Choir, stop everything". What is wanted can be told
   * from this alone.
   */
  readonly order: string;
}

/** A request that waits until its member has said where it shall go. */
export interface OpenQuestion {
  readonly request: string;
  /** The question itself. */
  readonly text: string;
  /** The present organization, and the one that the request mentions. */
  readonly choices: readonly Organization[];
}

const BEGINNING = `^${ADDRESS}${LEAD_IN}`;
const ORDER = `(?:cancel|halt|pause|stop|${OTHER_ORDER})`;
const REPORT = '(?:status|reports?|briefings?|summary|daily update)';
const REQUEST = `(?:${LEAD_IN}(?:${QUESTION_WORD}|${HELPING_VERB}|${ORDER}|${REPORT})\\b)`;
/**
 * A request right behind a name, as a recognizer writes it. Many of these words are nouns too, as in
 * "Family report" and "Home test".
 */
const SPOKEN_REQUEST =
  `(?:(?:please )?(?:${QUESTION_WORD}\\b|${ORDER} (?:an?|the|our|my|all|everything|some|me|us|new)\\b|` +
  `${REPORT}(?: (?:please|today|for today|now))*[.!?]*$))`;
const END = '(?:[\\s,]+(?:please|now|thanks|thank you))*[\\s.!?]*$';

const KIND = '(?: (?:organi[sz]ation|workspace))?';
const CHANGE =
  '(?:(?:switch|change|go|move)(?: over| back)* to|use|open|(?:we are )?work(?:ing)? on)';
const BREAK = '(?:\\s*[,.:;!?]+|\\s+[\u2013\u2014-])';

/** "Switch to Choir", and what follows. "Go to choir and tell them" may be about the way there. */
const switchTo = (names: string): RegExp =>
  new RegExp(
    `${BEGINNING}(?:${CHANGE} (?:the )?${names}${KIND}(?:${END}|\\s*[.:;!?](.*)$)|` +
      `(?:switch|change)(?: over| back)* to (?:the )?${names}${KIND}(?:,|\\s+(?:and|then)\\b)(.*)$)`,
    's',
  );

/** "Choir, what is on today?" and "In Choir, draft a budget". */
const addressed = (names: string): RegExp =>
  new RegExp(
    `${BEGINNING}(?:(?:with)?in )?${names}${KIND}` +
      `(?:${END}|${BREAK}\\s*${REQUEST}|\\s+${SPOKEN_REQUEST})`,
    's',
  );

/**
 * What a request says behind the name that it begins with. Without a comma or a colon between them, the
 * two are one phrase, as in "Family run on Sunday", unless the request is known to address the name.
 */
function orderBehind(names: string, request: string, text: string, isAddressed: boolean): string {
  const gap = isAddressed ? `(?:${BREAK}|\\s)` : BREAK;
  const behind = new RegExp(
    `${BEGINNING}(?:(?:${CHANGE}|(?:with)?in|for|at) )?(?:the )?${names}${KIND}${gap}\\s*(?:(?:and|then)\\s+)*(\\S.*)$`,
    's',
  );
  const order = behind.exec(text)?.[1];
  // The text has lost its apostrophes, so the same words are taken from the request.
  const words = request.trim().split(/\s+/);
  if (order) return words.slice(-order.split(/\s+/).length).join(' ');
  // "Start monitoring at Choir again" orders no more than "Start monitoring".
  const place = `(?: (?:at|for|in))? (?:the )?${names}${KIND}(?: again)?${END}`;
  const start = new RegExp(`^(.*\\bmonitoring(?: back)?(?: on)?)${place}`, 's').exec(text)?.[1];
  const begun = start && words.slice(0, start.split(/\s+/).length).join(' ');
  return begun && managerIntentOf(begun) === 'monitor' ? begun : request;
}

const ASKS = new RegExp(
  `${BEGINNING}(?:${QUESTION_WORD}|${HELPING_VERB}|tell|show|list|explain)\\b`,
);
const isQuestion = (text: string): boolean =>
  /\w\s*\?\s*$/.test(text) || ASKS.test(text.trimStart());

/** "Who reads the reports?" and "Write a summary of our rules" have the words, and want no briefing on the tasks. */
const WANTS_NO_BRIEFING = new RegExp(
  `${BEGINNING}(?:how(?! about)|why|who|whose|when|where|did|does|explain|translate|write .* (?:about|of|on))\\b`,
);

/**
 * Without the other organizations that are called like the present one. Whoever belongs to two that are
 * called "Our family" means the present one by that name, and no question could tell the two apart.
 */
function withoutNamesakes(memberships: readonly Organization[], presentId: unknown) {
  const present = memberships.find(({ id }) => id === presentId);
  if (!present) return memberships;
  const isNamesake = ({ name }: Organization): boolean =>
    plain(name).trim() === plain(present.name).trim();
  return memberships.filter((each) => each === present || !isNamesake(each));
}

function route(
  request: string,
  memberships: readonly Organization[],
  currentId: unknown,
  chosenId?: string,
) {
  const { text: wholeText, organizations } = inLatinLetters(request, memberships);
  const others = organizations.filter(({ id }) => id !== chosenId);
  const text = chosenId === undefined ? wholeText : withoutNames(wholeText, others);
  const intent = resolveVESKVoiceIntent(text, organizations, chosenId ?? currentId);
  const isChosen = ({ id }: Organization): boolean => id === intent.organizationId;
  const names = anyOf(
    intent.explicitlySelected
      ? spokenNamesOf(organizations.find(isChosen)?.name ?? '')
      : SCOUT_GROUP_NAMES,
  );
  const change = switchTo(names).exec(text);
  // "Choir that's enough", as a recognizer writes it, can only be meant for the choir.
  const stop = orderBehind(names, request, wholeText, true);
  const isStop = stop !== request && ['everything', 'speech'].includes(stopIn(stop) ?? '');
  const isAddressed = change !== null || isStop || addressed(names).test(text);
  const order = orderBehind(names, request, wholeText, isAddressed);
  const isThere = intent.organizationId === (chosenId ?? currentId);
  const managerIntent = managerIntentOf(order) ?? classifyVESKManagerIntent(order);
  // "Which tasks are open at Choir?" has the word "open", and doesn't ask for a change alone. Neither does
  // "Switch to Choir and stop everything".
  const asksMore = change
    ? isQuestion(change[1] ?? change[2] ?? '') || managerIntent === 'stop'
    : isThere || isQuestion(text) || managerIntent !== null;
  const organizationName = memberships.find(isChosen)?.name ?? intent.organizationName;
  const wantsAnswer = intent.action === 'switch' ? asksMore : WANTS_NO_BRIEFING.test(plain(order));
  const action = wantsAnswer ? 'ask' : intent.action;
  return {
    intent: { ...intent, organizationName, action, order } satisfies RoutedRequest,
    isAddressed: change !== null || (isAddressed && !mayBeginRequests(organizationName)),
  };
}

/**
 * The organization that a request concerns, and what is wanted of it.
 *
 * @param chosenId where the member wants it to go, if they were asked
 */
export function routeRequest(
  request: string,
  memberships: readonly Organization[],
  currentId: unknown,
  chosenId?: string,
): RoutedRequest {
  if (chosenId !== undefined && !memberships.some(({ id }) => id === chosenId)) {
    throw new Error('Your account is not a member of that organization');
  }
  const distinct = withoutNamesakes(memberships, chosenId ?? currentId);
  return route(request, distinct, currentId, chosenId).intent;
}

/**
 * The order to stop in a request for the present organization, without the name that it may begin with, as in
 * "Family, stop everything". Empty for any other request.
 */
export function stopOrderIn(
  request: string,
  memberships: readonly Organization[],
  currentId: unknown,
): string {
  try {
    const { organizationId, order } = routeRequest(request, memberships, currentId);
    // Only a name in front of the order sends it elsewhere: "Stop everything at Choir" is asked about first.
    const isMeantHere = organizationId === currentId || order === request;
    return isMeantHere && isStopOrder(order) ? order : '';
  } catch {
    // The request names several organizations, or is still empty.
    return isStopOrder(request) ? request : '';
  }
}

const ARTICLE = '(?:the|our|my)';
/** "Stop everything at the bakery", "Start monitoring the bakery" and "Bakery, stop everything". */
const PLACE = new RegExp(
  `(?<=(?:^${ADDRESS}|\\b(?:at|in|for|of|monitor(?:ing)?|manag(?:e|ing)|watching) )(?:${ARTICLE} )?)` +
    `(?!(?:${ARTICLE}|stop)\\b)[\\p{L}\\p{N}]+`,
  'gu',
);
/** "In the bakery, prepare a price list", but neither "For the school fair, …" nor "Prepare a letter for new members". */
const PLACE_OF_WORK = new RegExp(`${BEGINNING}(?:in|at|for) [^,]*?([\\p{L}\\p{N}]+),`, 'u');

/**
 * The organizations that an order names for short. Questions go to the present one then, but such an order would
 * stop the wrong work and let the other go on, or hire people in the wrong organization.
 */
function orderedForShort(
  request: string,
  memberships: readonly Organization[],
  currentId: string,
): readonly Organization[] {
  const intent = managerIntentOf(request);
  if (intent === null || intent === 'status') return [];
  const text = plain(request);
  const places = new Set(
    intent === 'work' ? PLACE_OF_WORK.exec(text)?.slice(1) : text.match(PLACE),
  );
  const present = memberships.filter(({ id }) => id === currentId);
  return memberships.filter((each) => shortNamesOf(each, present).some((name) => places.has(name)));
}

/** The organizations that a request names without being clearly meant for one of them. */
function mentionedIn(
  request: string,
  memberships: readonly Organization[],
  currentId: string,
): readonly Organization[] {
  try {
    const { intent, isAddressed } = route(request, memberships, currentId);
    const { organizationId: id, organizationName: name } = intent;
    if (id === currentId) return orderedForShort(request, memberships, currentId);
    return isAddressed ? [] : [{ id, name }];
  } catch (error) {
    // The routing refuses a request that names several.
    const { text, organizations } = inLatinLetters(request, memberships);
    const named = organizations.filter((each) => withoutNames(text, [each]) !== text);
    if (named.length < 2) throw error;
    return memberships.filter(({ id }) => named.some((each) => each.id === id));
  }
}

/** Whether the words themselves say where a request shall go, as in "In Choir, draft a budget". */
function saysWhere(
  request: string,
  memberships: readonly Organization[],
  currentId: string,
): boolean {
  try {
    return route(request, memberships, currentId).isAddressed;
  } catch {
    // The request names several organizations.
    return false;
  }
}

const inWords = new Intl.ListFormat('en');

/**
 * What to ask before a request may leave the organization in which it was made; null when nothing is unclear.
 *
 * @param begunIn where the member began to write it, if another window has changed the organization since
 */
export function questionBefore(
  request: string,
  memberships: readonly Organization[],
  current: Organization | null,
  begunIn = current,
): OpenQuestion | null {
  if (!current || !begunIn) return null;
  const distinct = withoutNamesakes(memberships, current.id);
  const mentioned = mentionedIn(request, distinct, current.id);
  const hasMoved = begunIn.id !== current.id && !saysWhere(request, distinct, current.id);
  if (mentioned.length === 0 && !hasMoved) return null;
  const names = inWords.format(mentioned.map(({ name }) => name));
  const choices = [current, begunIn, ...mentioned];
  return {
    request,
    text: `${hasMoved ? `You began this in ${begunIn.name}` : `This mentions ${names}`}. Where shall it go?`,
    choices: choices.filter(({ id }, at) => choices.findIndex((each) => each.id === id) === at),
  };
}

/** "Here", where the request was made. */
const PRESENT = '(?:here|(?:this|the (?:current|present))(?: one)?)\\b';
const GOES = '(?:(?:send|put|keep|do) (?:it|that) |(?:it|that) (?:goes|should go|belongs) )?';

/** The choice that a member names in reply, as in "Choir" or "To the choir, please". */
export function choiceNamedIn(reply: string, { choices }: OpenQuestion): Organization | null {
  const { text, organizations } = inLatinLetters(reply, choices, { isOnlyName: true });
  const isNamed = (names: string): boolean =>
    new RegExp(
      `${BEGINNING}${GOES}(?:(?:in|into|to|for|at) )?(?:(?:the|our|my) )?${names}${KIND}${END}`,
    ).test(text);
  const named = organizations.find((each) => {
    const others = organizations.filter((other) => other !== each);
    const name = anyOf([...spokenNamesOf(each.name), ...shortNamesOf(each, others)]);
    // "The rowing club" for "Riverside Rowing Club".
    return isNamed(`${name}(?: ${name}){0,4}`);
  });
  const present = isNamed(PRESENT) ? choices[0] : undefined;
  return choices.find(({ id }) => id === named?.id) ?? present ?? null;
}

const NO = '(?:no|nowhere|never ?mind|(?:cancel|forget)(?: (?:it|that))?)\\b';
const DECLINES = new RegExp(`${BEGINNING}${NO}(?:[\\s,.]+${NO})*${END}`);

/** Whether a reply takes the request back. "Cancel" stops nothing else then, as "Stop" would. */
export const declines = (reply: string): boolean => DECLINES.test(plain(reply).trim());
