// Finds the organization that a request concerns among the member's own, and what is wanted of it.

import { listOf } from '../common/fields.js';
import { type Infer, is } from '../common/shapes.js';
import { textOf } from '../common/text.js';
import { NAME_SPELLINGS } from './vesk-name.js';

export interface VoiceIntent {
  readonly action: 'switch' | 'report' | 'ask';
  readonly organizationId: string;
  readonly organizationName: string;
  /** Whether the request named an organization. */
  readonly explicitlySelected: boolean;
  readonly spokenText: string;
  readonly normalizedText: string;
}

const Organization = is.object({ id: is.text(), name: is.text({ min: 3 }) });
type Organization = Infer<typeof Organization>;

export const LONGEST_REQUEST = 1800;

const ADDRESS = new RegExp(`^(?:hey )?(?:${NAME_SPELLINGS.join('|')})\\s*`);

/** What people also call an organization whose name contains the first text. */
const SPOKEN_ALIASES: readonly (readonly [name: string, aliases: readonly string[]])[] = [
  ['stavenor', ['krt', 'stavenor']],
  ['kestrelford scouts', ['1st kestrelford', '1st kestrelford scouts', 'kestrelford scouts']],
];

const SWITCH_PHRASES = [
  'we are working on',
  'work on',
  'switch to',
  'change to',
  'go to',
  'use',
  'open',
  'move to',
  'lets work on',
];

const REPORT_PHRASES = [
  'report',
  'reports',
  'briefing',
  'briefings',
  'daily update',
  'today update',
  'summary',
  'whats on today',
];

/** A text as it sounds: lower case, without punctuation, "first" as "1st". */
export const normalizeOrgSpeech = (value: unknown): string =>
  textOf(value)
    .toLowerCase()
    .replaceAll(/['\u2019]/g, '')
    .replaceAll(/\bfirst\b/g, '1st')
    .replaceAll(/[^a-z0-9]+/g, ' ')
    .trim();

/** Whether a phrase occurs in a normalized text as whole words. */
const says = (text: string, phrase: string): boolean =>
  phrase !== '' && ` ${text} `.includes(` ${phrase} `);

/** What an organization is called in a normalized text. */
export function spokenNamesOf(organizationName: string): readonly string[] {
  const name = normalizeOrgSpeech(organizationName);
  const aliases = SPOKEN_ALIASES.filter(([part]) => name.includes(part)).flatMap(
    ([, aliases]) => aliases,
  );
  return [name, ...aliases];
}

/** The longest of an organization's names that a text says; empty when it says none. */
const nameIn = (text: string, { name }: Organization): string =>
  spokenNamesOf(name)
    .filter((alias) => says(text, alias))
    .reduce((longest, alias) => (alias.length > longest.length ? alias : longest), '');

/** The organization that a request names, or null when it names none. */
function namedOrganization(
  text: string,
  organizations: readonly Organization[],
): Organization | null {
  const [best, ...others] = organizations
    .map((organization) => ({ organization, name: nameIn(text, organization) }))
    .filter(({ name }) => name !== '')
    .sort((a, b) => b.name.length - a.name.length);
  if (!best) {
    // Fails, because the request must not be answered from another organization's records.
    if (SPOKEN_ALIASES.some(([, aliases]) => aliases.some((alias) => says(text, alias)))) {
      throw new Error('That organization is not available under the signed-in account');
    }
    return null;
  }
  // "North Team" inside "North Team Alpha" is no second organization; beside it, it is one.
  const rest = ` ${text} `.replaceAll(` ${best.name} `, ' / ');
  const isNamedToo = ({ organization, name }: typeof best): boolean =>
    name.length === best.name.length || nameIn(rest, organization) !== '';
  if (others.some(isNamedToo)) {
    throw new Error('VESK heard multiple organizations. Name one organization explicitly.');
  }
  return best.organization;
}

/** The member's one scout group, when the request speaks of "our scouts". */
function ourScouts(text: string, organizations: readonly Organization[]): Organization | null {
  if (!says(text, 'our scouts') && !says(text, 'the scouts group')) return null;
  const [group, another] = organizations.filter(({ name }) =>
    normalizeOrgSpeech(name).includes('scouts'),
  );
  return group && !another ? group : null;
}

export const asksForReport = (request: string): boolean =>
  REPORT_PHRASES.some((phrase) => says(normalizeOrgSpeech(request), phrase));

function actionOf(text: string, choseOrganization: boolean): VoiceIntent['action'] {
  if (asksForReport(text)) return 'report';
  // "Which tasks are open?" names no organization to switch to, so it is a question.
  const switches = choseOrganization && SWITCH_PHRASES.some((phrase) => says(text, phrase));
  return switches ? 'switch' : 'ask';
}

/** Routes a request to one of the member's organizations, the current one unless it says another. */
export function resolveVESKVoiceIntent(
  transcript: unknown,
  memberships: unknown,
  currentId: unknown,
): VoiceIntent {
  const spokenText = textOf(transcript).trim();
  if (spokenText === '' || spokenText.length > LONGEST_REQUEST) {
    throw new Error('VESK voice instruction is missing or too long');
  }
  const text = normalizeOrgSpeech(spokenText).replace(ADDRESS, '');
  const organizations = listOf(memberships).filter(Organization);
  const named = namedOrganization(text, organizations);
  const chosen = named ?? ourScouts(text, organizations);
  const organization = chosen ?? organizations.find(({ id }) => id === currentId);
  if (!organization) throw new Error('VESK requires a registered active organization');
  return {
    action: actionOf(text, chosen !== null),
    organizationId: organization.id,
    organizationName: organization.name,
    explicitlySelected: named !== null,
    spokenText,
    normalizedText: text,
  };
}
