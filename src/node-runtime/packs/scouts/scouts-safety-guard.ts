// In the scout group a model must not invent age ranges, supervision ratios, steps for reporting harm
// or rules on private contact with youth. On those topics fixed summaries replace its answer; any
// other answer gets a review notice in front.

import {
  type FeatureOrganization,
  SCOUT_GROUP_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { cutText, textOf } from '../../../public/common/text.js';
import { GUARD_TEXTS } from '../../../public/packs/scouts/policy-summaries.js';

const KEPT_OF_ANSWER = 1750;

const AGES = [/\b(?:age (?:ranges?|groups?)|ages? of|section ages?|youth sections?)\b/];

const SUPERVISION = [
  /\b(?:(?:two|2).scouter|adult supervision|scouter.to.youth ratio|section ratios?)\b/,
];

const SAFEGUARDING = [
  /\b(?:report suspected harm|(?:disclosure|disclosed|suspected|report child) abuse|youth protection report|incident disclosure|safeguarding concern)\b/,
  /\b(?:child|children|youth|minor|scouts?|beaver|cub|venturer)\b.{0,85}\b(?:disclose[sd]?|disclosure|reports?|tells?)\b.{0,65}\b(?:abuse|harm|assault|mistreatment|unsafe)\b/,
  /\b(?:abuse|harm|assault)\b.{0,55}\b(?:disclosure|disclosed|report|suspected)\b/,
];

const YOUTH =
  /\b(?:youth|minor|child|children|young person|(?:beaver|cub|scout|venturer|rover)s?)\b|one.on.one with a scout|direct to a scout/;
const PRIVATE_CONTACT =
  /\b(?:whatsapp|private (?:message|chat|dm|texts?|messaging)|direct (?:message|dm)|one.on.one (?:chat|message|whatsapp|contact)|dm|text message)\b/;
const PRIVACY = /\b(?:one.on.one|private|direct|dm|personal)\b/;

/** Rules on supervision that small models are known to make up. */
const INVENTED_RULES = [
  /\b(?:one|1)\s+(?:adult\s+)?scouters?\s+(?:per|for each)\s+(?:child|youth|young person)\b/,
  /\d *[:/] *\d+ *(?:scouter|adult|youth|children)/,
  /\b(?:one|1)\s+(?:adult|scouter|volunteer)\s+per\s+child\b/,
  /(?:child|minor) scouter.in.charge/,
  /adult and child scouter/,
  /children under 12 years old.{0,180}children aged 13/,
  /youth counts? as (?:one of )?the two scouters/,
];

/**
 * Numbers that look like a ratio before "youth" or "adults" and are none: the times of a meeting's plan,
 * "24/7", and a season such as "2026/27". No ratio has six adults or more, so earlier hours stay.
 */
const NO_RATIO = /\b(?:(?:0?[6-9]|1\d|2[0-3]):[0-5]\d|24\/7|20\d\d\/(?:20)?\d\d)\b/g;

const holdsAny = (text: string, patterns: readonly RegExp[]): boolean =>
  patterns.some((pattern) => pattern.test(text));

const speaksOfContact = (text: string): boolean => PRIVATE_CONTACT.test(text) && YOUTH.test(text);

/**
 * The fixed summaries that a question and its answer require, and those that the answer contains
 * already.
 */
function summariesFor(asked: string, answered: string): string[] {
  const [question, answer] = [asked.toLowerCase(), answered.toLowerCase()];
  const invented = holdsAny(answer.replace(NO_RATIO, ' '), INVENTED_RULES);
  const calledFor = {
    ages: invented || holdsAny(question, AGES),
    supervision: invented || holdsAny(question, SUPERVISION),
    harm: holdsAny(question, SAFEGUARDING),
    digital: speaksOfContact(question) || (speaksOfContact(answer) && PRIVACY.test(answer)),
  };
  return (['ages', 'supervision', 'harm', 'digital'] as const)
    .filter((topic) => calledFor[topic] || answered.includes(GUARD_TEXTS[topic]))
    .map((topic) => GUARD_TEXTS[topic]);
}

/** Worker machines of earlier versions have put the notice there themselves. */
const withoutNotice = (answer: string): string =>
  answer.startsWith(GUARD_TEXTS.notice) ? answer.slice(GUARD_TEXTS.notice.length) : answer;

export function guardScoutsAnswer<Response>(
  request: {
    readonly organizationName?: unknown;
    readonly question?: unknown;
  },
  response: Response,
  group: Pick<FeatureOrganization, 'name'> = SCOUT_GROUP_ORGANIZATION,
): Response {
  const { answer } = fieldsOf(response);
  const isTheirs = group.name !== '' && request.organizationName === group.name;
  if (typeof answer !== 'string' || !isTheirs) return response;

  const summaries = summariesFor(textOf(request.question), answer);
  if (summaries.length === 0) {
    return {
      ...response,
      answer: GUARD_TEXTS.notice + cutText(withoutNotice(answer), KEPT_OF_ANSWER),
      safetyReviewRequired: true,
    };
  }
  return {
    ...response,
    answer: [GUARD_TEXTS.heading, ...summaries].join('\n\n'),
    citationStatus: 'official-scouts-policy-safeguard',
    safetyReviewRequired: true,
    safetyPolicyApplied: true,
    modelOutputOverridden: true,
  };
}
