// In the scout group a model must not invent age ranges, supervision ratios, steps for reporting harm
// or rules on private contact with youth. On those topics fixed summaries replace its answer; any
// other answer gets a review notice in front.

import {
  type FeatureOrganization,
  isFeatureOrganization,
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

const holdsAny = (text: string, patterns: readonly RegExp[]): boolean =>
  patterns.some((pattern) => pattern.test(text));

const speaksOfContact = (text: string): boolean => PRIVATE_CONTACT.test(text) && YOUTH.test(text);

/** The summaries that a question and its answer call for; both are in lower case. */
function summariesFor(question: string, answer: string): string[] {
  const invented = holdsAny(answer, INVENTED_RULES);
  const digital = speaksOfContact(question) || (speaksOfContact(answer) && PRIVACY.test(answer));
  return [
    (invented || holdsAny(question, AGES)) && GUARD_TEXTS.ages,
    (invented || holdsAny(question, SUPERVISION)) && GUARD_TEXTS.supervision,
    holdsAny(question, SAFEGUARDING) && GUARD_TEXTS.harm,
    digital && GUARD_TEXTS.digital,
  ].filter((summary) => summary !== false);
}

export function guardScoutsAnswer<Response>(
  request: {
    readonly organizationId?: unknown;
    readonly organizationName?: unknown;
    readonly question?: unknown;
  },
  response: Response,
  group: FeatureOrganization = SCOUT_GROUP_ORGANIZATION,
): Response {
  const { answer } = fieldsOf(response);
  const organization = { id: request.organizationId, name: request.organizationName };
  if (typeof answer !== 'string' || !isFeatureOrganization(group, organization)) return response;

  const summaries = summariesFor(textOf(request.question).toLowerCase(), answer.toLowerCase());
  if (summaries.length === 0) {
    return {
      ...response,
      answer: GUARD_TEXTS.notice + cutText(answer, KEPT_OF_ANSWER),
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
