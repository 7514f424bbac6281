// How requests name the organizations of a member.

import { HELPING_VERB, LEAD_IN, OTHER_ORDER, QUESTION_WORD } from './request-words.js';
import { stopIn } from './stop-order.js';
import { LONGEST_REQUEST, normalizeOrgSpeech, spokenNamesOf } from './vesk-voice-routing.js';

export interface Organization {
  readonly id: string;
  readonly name: string;
}

/** Letters as they are compared: lower case, without accents and apostrophes. */
export const plain = (text: string): string =>
  text
    .normalize('NFKD')
    .replaceAll(/[\p{M}'\u2019]/gu, '')
    .toLowerCase()
    .replaceAll(/\bfirst\b/g, '1st');

/** Scripts that are written without gaps between the words. */
const GAPLESS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

/** Finds a name in a plain text; null for one that no text can say, such as an emoji or one letter. */
function patternOf(name: string): RegExp | null {
  const words = plain(name).match(/[\p{L}\p{N}]+/gu) ?? [];
  if (words.join('').length < 2) return null;
  const pattern = words.join('[^\\p{L}\\p{N}]+');
  return GAPLESS.test(name)
    ? new RegExp(pattern, 'gu')
    : new RegExp(`(?<![\\p{L}\\p{N}])${pattern}(?![\\p{L}\\p{N}])`, 'gu');
}

const OPENING =
  'good (?:morning|afternoon|evening|night)|thanks|thank you|yes|no|dear|sorry|listen|look|1st|next|also|' +
  'today|tomorrow|tonight|urgent|important|confidential|private|privately|secret|secretly|for (?:me|us)';
/** Names such as "Please", "Test", "Next" and "Status", which are in many requests without being meant. */
const BEGINS_REQUESTS = new RegExp(
  `^(?:(?:hey|hi|hello|${OPENING}) )*${LEAD_IN}(?:(?:${QUESTION_WORD}|(?:(?:i|we) )?${HELPING_VERB}|` +
    `${OTHER_ORDER}(?: me| us)?|status|reports?|briefings?|summary) )?$`,
);
/** "Make a Wish" and "Draft a letter". */
const READS_AS_ORDER = new RegExp(`^${LEAD_IN}${OTHER_ORDER} (?:an?|the|our|my|me|us|to|some) `);
const beginsRequests = (name: string): boolean =>
  BEGINS_REQUESTS.test(`${normalizeOrgSpeech(name)} `);

/** "Help, what can I do?", "Dad, what do we owe the bank?" */
const CALLS_OUT = /^(?:dad|mum|mom|honey|darling|help|questions?|quick|quickly|you|god|man)$/;

/**
 * Whether a request that begins with this name may not be meant for that organization. Whoever founds one that
 * is called "Please" or "Draft a letter" would get what its members ask elsewhere.
 */
export const mayBeginRequests = (name: string): boolean =>
  beginsRequests(name) ||
  CALLS_OUT.test(normalizeOrgSpeech(name)) ||
  READS_AS_ORDER.test(`${normalizeOrgSpeech(name)} `) ||
  stopIn(name) === 'everything';

/** Only here are the names meant that begin requests. */
const NAMED_BEHIND = '(?<=\\b(?:(?:switch|change) (?:over |back )*to|(?:with)?in) (?:the )?)';

/**
 * The routing reads Latin letters alone: to it "Хор 2" is called "2", and "家庭" has no name at all. So
 * it gets another word in the place of such a name, and of each mention of it.
 *
 * @param isOnlyName whether the text answers which organization is meant
 */
export function inLatinLetters(
  request: string,
  memberships: readonly Organization[],
  { isOnlyName = false } = {},
) {
  let text = plain(request);
  const latinNames = new Map<string, string>();
  const longestFirst = [...memberships].sort((a, b) => b.name.length - a.name.length);
  for (const [index, { id, name }] of longestFirst.entries()) {
    const latinName = plain(name);
    const [spoken = ''] = spokenNamesOf(latinName);
    const isLatin = !/[^\p{ASCII}\p{P}\p{S}]/u.test(latinName) && spoken !== '';
    const pattern = isLatin ? null : patternOf(name);
    if (pattern) text = text.replaceAll(pattern, ` q${index}z `);
    const isRequest = isLatin && !isOnlyName && beginsRequests(latinName);
    if (isRequest) {
      text = text.replaceAll(new RegExp(`${NAMED_BEHIND}${spoken}\\b`, 'g'), `q${index}z`);
    }
    // The routing takes no name of two letters, not even for the present organization.
    const canBeSaid = isLatin && !isRequest && spoken.length > 2;
    latinNames.set(id, canBeSaid ? latinName : `q${index}z`);
  }
  return {
    text: text
      .replaceAll(/[^\p{ASCII}\p{P}]+/gu, '\u00B7')
      .replaceAll(/ +/g, ' ')
      .trim()
      // The routing refuses a text that is too long, which this one may only have become here.
      .slice(0, Math.max(request.length, LONGEST_REQUEST)),
    organizations: memberships.map(({ id }) => ({ id, name: latinNames.get(id) ?? '' })),
  };
}

export const anyOf = (names: readonly string[]): string =>
  `(?:${names
    .filter(Boolean)
    .map((name) => name.replaceAll(' ', '[^a-z0-9]+'))
    .join('|')})\\b`;

/** A text in which these organizations are no longer named. */
export const withoutNames = (text: string, organizations: readonly Organization[]): string =>
  organizations.reduce(
    (rest, { name }) =>
      rest.replaceAll(new RegExp(`\\b${anyOf(spokenNamesOf(name))}`, 'g'), '\u00B7'),
    text,
  );

const wordsOf = (name: string): readonly string[] => plain(name).match(/[\p{L}\p{N}]{3,}/gu) ?? [];

/** The words that stand for an organization among others, as "the bakery" does for "Blue Door Bakery". */
export const shortNamesOf = (
  { name }: Pick<Organization, 'name'>,
  others: readonly Pick<Organization, 'name'>[],
): readonly string[] =>
  wordsOf(name).filter((word) => !others.some((other) => wordsOf(other.name).includes(word)));
