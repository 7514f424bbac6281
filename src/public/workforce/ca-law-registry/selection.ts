// The node runs this module too.

// Picks the laws that matter most to one organization and one task: its privacy law, the statute of
// its legal form, then what the task is about.

import { deepFreeze } from '../../common/frozen.js';
import { ENTRIES, type LawEntry, type LawId } from './entries.js';
import {
  type EntityType,
  type LegalOrganization,
  type LegalProfile,
  legalProfile,
} from './profile.js';

/** The whole register. */
export const CANADIAN_LAW_ENTRIES: readonly LawEntry[] = deepFreeze(ENTRIES);

const wordsOf = (text: string): Set<string> => new Set(text.toLowerCase().match(/[a-z]{3,}/g));

const register = ENTRIES.map((entry) => ({ entry, topics: wordsOf(entry.topics) }));

function entityStatute(profile: LegalProfile): LawId {
  const { entityType, incorporation } = profile;
  const inBritishColumbia = incorporation === 'bc' && profile.province === 'BC';
  if (entityType === 'corporation' || entityType === 'holding-company') {
    if (incorporation === 'federal') return 'ca-cbca';
    return inBritishColumbia ? 'ca-bc-bca' : 'ca-holdco';
  }
  if (profile.charityRegistrationVerified) return 'ca-charities';
  if (entityType === 'nonprofit') {
    if (incorporation === 'federal') return 'ca-cnca';
    return inBritishColumbia ? 'ca-bc-societies' : 'ca-npo';
  }
  return entityType === 'sole-proprietorship' ? 'ca-sole' : 'ca-pipeda';
}

/** Some laws concern only certain organizations, or tasks that speak of them. */
interface Applicability {
  readonly entityTypes: readonly EntityType[];
  readonly task: RegExp;
}

const BUSINESS_STATUTE: Applicability = {
  entityTypes: ['corporation', 'holding-company'],
  task: /\b(?:corporation|shareholders?|cbca|holding company|incorporat\w*)\b/i,
};

const NONPROFIT_STATUTE: Applicability = {
  entityTypes: ['nonprofit', 'registered-charity'],
  task: /\b(?:society|societies|nonprofits?|not.for.profit)\b/is,
};

const APPLICABILITY: { readonly [id in LawId]?: Applicability } = {
  'ca-cbca': BUSINESS_STATUTE,
  'ca-bc-bca': BUSINESS_STATUTE,
  'ca-cnca': NONPROFIT_STATUTE,
  'ca-bc-societies': NONPROFIT_STATUTE,
  'ca-fintrac': {
    entityTypes: [],
    task: /\b(?:fintrac|money laundering|suspicious transaction|reporting entit\w*)\b/i,
  },
  'ca-federal-privacy-act': {
    entityTypes: ['public-body'],
    task: /\b(?:federal government|federal agency|privacy act)\b/i,
  },
  'ca-bc-foippa': {
    entityTypes: ['public-body'],
    task: /\b(?:public body|foippa|municipal government|school district)\b/i,
  },
};

function applies(id: LawId, profile: LegalProfile, task: string): boolean {
  const rule = APPLICABILITY[id];
  if (rule) return rule.entityTypes.includes(profile.entityType) || rule.task.test(task);
  return !id.startsWith('ca-bc-') || profile.province === 'BC';
}

/** Stems that point to a law more strongly than a shared topic word. */
const BONUS: { readonly [id in LawId]?: { readonly points: number; readonly stems: RegExp } } = {
  'ca-casl': { points: 4, stems: /send|marketing|email|sms|campaign|newsletter/i },
  'ca-pipeda-breach': { points: 6, stems: /breach|exposure|stolen|leak|incident/i },
  'ca-charities': { points: 4, stems: /charit|donat|tax receipt|t3010/i },
};

/** The laws that a task is about, the most relevant first. */
function topicalLaws(profile: LegalProfile, task: string): LawId[] {
  const taskWords = wordsOf(task);
  return register
    .filter(({ entry }) => applies(entry.id, profile, task))
    .map(({ entry: { id }, topics }) => {
      const bonus = BONUS[id];
      const shared = [...topics].filter((word) => taskWords.has(word)).length;
      return { id, score: shared + (bonus?.stems.test(task) ? bonus.points : 0) };
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || (a.id < b.id ? -1 : 1))
    .map(({ id }) => id);
}

/** One to three laws for an organization and a task. */
export function selectCanadianLaws({
  organization,
  task = '',
  limit = 3,
}: {
  readonly organization?: LegalOrganization;
  readonly task?: string | undefined;
  readonly limit?: number | undefined;
} = {}): LawEntry[] {
  const profile = legalProfile(organization);
  const privacy: LawId = profile.province === 'BC' ? 'ca-bc-pipa' : 'ca-pipeda';
  const statute = entityStatute(profile);
  const topical = topicalLaws(profile, task);
  // The best topical law comes third, so it never displaces the two that always apply.
  const ranked = new Set<LawId>([privacy, statute]);
  const contextual = topical.find((id) => !ranked.has(id));
  if (contextual) ranked.add(contextual);
  for (const id of ['ca-pipeda' as const, ...topical]) ranked.add(id);

  const count = Math.min(3, Math.max(1, Math.trunc(limit) || 1));
  return [...ranked]
    .slice(0, count)
    .flatMap((id) => CANADIAN_LAW_ENTRIES.filter((entry) => entry.id === id));
}
