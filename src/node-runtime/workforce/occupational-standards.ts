// The public standards of a role, cut into at most three short, hashed references for one question.
// They carry no organization's data and grant no permission.

import { cutText, oneLine } from '../../public/common/text.js';
import type { SectorGuideId } from '../../public/packs/scouts/policy-summaries.js';
import { MANAGER_TEMPLATE } from '../../public/workforce/named-employees.js';
import type { NocMatch, OnetMatch, RoleKnowledge } from '../../public/workforce/role-knowledge.js';
import { sha256Hex } from '../common/digests.js';
import { readSetting } from '../common/settings.js';
import {
  loadOccupationalCatalog,
  type OccupationalCatalog,
} from './occupational-standards/catalog.js';
import { selectRelevantDuties } from './occupational-standards/duties.js';
import { CHARTER_LABEL, type StandardItem } from './reasoning.js';

export { loadOccupationalCatalog, selectRelevantDuties };

interface RoleStandard extends StandardItem {
  readonly sourceUrl: string;
  readonly matchStatus: string;
}

const SAFETY_GUIDES: readonly SectorGuideId[] = [
  'scouts-two-adult-supervision',
  'scouts-code-of-conduct',
];
const PROGRAM_GUIDES: readonly SectorGuideId[] = [
  'scouts-youth-program',
  'scouts-program-standards',
];

const clean = (text: string, length: number): string => cutText(oneLine(text), length);

function standard(draft: Omit<RoleStandard, 'sha256'>): RoleStandard {
  const content = clean(draft.content, 750);
  return {
    id: draft.id,
    title: clean(draft.title, 140),
    content,
    sourceUrl: clean(draft.sourceUrl, 360),
    matchStatus: draft.matchStatus,
    sha256: sha256Hex(content),
  };
}

function charter(role: RoleKnowledge): RoleStandard {
  const limits = role.humanGate
    ? 'Professional or safety-critical decisions require qualified human sign-off.'
    : 'Reviewed outputs and approved tools only.';
  return standard({
    id: `wovent-role:${role.roleId}`,
    title: CHARTER_LABEL + role.title,
    content: `Defined responsibilities: ${clean(role.roleMission, 225)}. Required output: ${clean(role.acceptance, 240)}. ${limits}`,
    sourceUrl: readSetting('WOVENT_ONET_INFORMATION_URL'),
    matchStatus: 'role-design-not-independent-standard',
  });
}

const sectorGuides = (role: RoleKnowledge): RoleStandard[] =>
  (/safety|screening/i.test(role.title) ? SAFETY_GUIDES : PROGRAM_GUIDES)
    .flatMap((id) => role.sectorGuides.find((guide) => guide.id === id) ?? [])
    .map(({ id, title, content, url }) =>
      standard({
        id: `policy:${id}`,
        title,
        content,
        sourceUrl: url,
        matchStatus: 'sector-policy-reference',
      }),
    );

const matchLine = ({ title, code, confidence }: OnetMatch | NocMatch): string =>
  `${title} (${code}), matching: ${confidence}`;

function onetStandard(match: OnetMatch, release: string, question: string): RoleStandard {
  const tasks = selectRelevantDuties(match.duties, question)
    .map((duty, index) => `${index + 1}) ${clean(duty, 165)}`)
    .join('; ');
  const knowledge = match.knowledge.slice(0, 3).join(', ');
  return standard({
    id: `onet:${match.code}`,
    title: `O*NET occupation: ${match.title}`,
    content: `${release} ${matchLine(match)}. ${clean(match.description, 170)}. Occupation tasks: ${clean(tasks, 390)}. Core knowledge: ${clean(knowledge, 100)}.`,
    sourceUrl: match.url,
    matchStatus: match.confidence,
  });
}

function nocStandard(match: NocMatch, release: string, question: string): RoleStandard {
  const duties = selectRelevantDuties(match.duties, question).join('; ');
  return standard({
    id: `noc:${match.code}`,
    title: `NOC occupation: ${match.title}`,
    content: `Canada ${release} ${matchLine(match)}. Main duties: ${clean(duties, 510)}.`,
    sourceUrl: match.url,
    matchStatus: match.confidence,
  });
}

export const roleKnowledge = (
  roleId: unknown,
  catalog: OccupationalCatalog = loadOccupationalCatalog(),
): RoleKnowledge | null => (typeof roleId === 'string' && catalog.byId.get(roleId)) || null;

/** The role's charter, then its sector's guides or else its occupations. The manager has none. */
export function professionalStandards(
  roleId: unknown,
  question = '',
  catalog: OccupationalCatalog = loadOccupationalCatalog(),
): RoleStandard[] {
  const role = roleKnowledge(roleId, catalog);
  if (!role || role.roleId === MANAGER_TEMPLATE) return [];
  if (role.sectorGuides.length > 0) return [charter(role), ...sectorGuides(role)];

  const { onet, noc } = role;
  const standards = [charter(role)];
  if (onet && onet.confidence !== 'unverified-related') {
    standards.push(onetStandard(onet, catalog.source.onet?.label ?? 'O*NET', question));
  }
  if (noc && noc.confidence !== 'unverified-related') {
    standards.push(nocStandard(noc, catalog.source.noc?.label ?? 'NOC', question));
  }
  return standards;
}

export function professionalReadiness(roleId: unknown) {
  const role = roleKnowledge(roleId);
  if (!role) return null;
  return {
    roleId: role.roleId,
    sourceMatchStatus: role.sourceMatchStatus,
    hasIndependentOccupationalGrounding:
      role.sourceMatchStatus !== 'unverified-needs-expert-review',
    scenarios: role.assessment.length,
    modelCompetenceVerified: false,
    productionAuthorized: false,
    humanGate: role.humanGate,
  } as const;
}
