// Makes the role knowledge catalog from the directory and from whichever tables of occupations
// (O*NET and NOC) are in a folder. Every build runs it, and the same input gives the same bytes.

import { SECTOR_GUIDES } from '../public/packs/scouts/policy-summaries.js';
import {
  AI_DIRECTORY,
  DIRECTORY_VERSION,
  type DirectoryProfile,
} from '../public/workforce/ai-directory.js';
import {
  ROLE_KNOWLEDGE_SCHEMA,
  type RoleKnowledge,
  type RoleKnowledgeCatalog,
} from '../public/workforce/role-knowledge.js';
import { charterOf } from './occupational-catalog/charter.js';
import { createMatcher } from './occupational-catalog/matching.js';
import { readNoc } from './occupational-catalog/noc-tables.js';
import { readOnet } from './occupational-catalog/onet-tables.js';
import { RELATED_OCCUPATIONS } from './occupational-catalog/related-occupations.js';
import { openTables } from './occupational-catalog/tables.js';

/** When the catalog's wording last changed. The time of the build would change its digest. */
const GENERATED_AT = '2026-12-26T00:00:00.000Z';

function matchStatus(confidences: readonly unknown[]): RoleKnowledge['sourceMatchStatus'] {
  if (confidences.includes('title-match')) return 'title-matched';
  return confidences.includes('related-occupation')
    ? 'related-needs-human-mapping-review'
    : 'unverified-needs-expert-review';
}

function summaryOf(roles: readonly RoleKnowledge[]) {
  const count = (test: (role: RoleKnowledge) => unknown): number => roles.filter(test).length;
  return {
    roles: roles.length,
    onetStrong: count(({ onet }) => onet?.confidence === 'title-match'),
    onetRelated: count(({ onet }) => onet?.confidence === 'related-occupation'),
    nocStrong: count(({ noc }) => noc?.confidence === 'title-match'),
    nocRelated: count(({ noc }) => noc?.confidence === 'related-occupation'),
    unverified: count((role) => role.sourceMatchStatus === 'unverified-needs-expert-review'),
    withOfficialTasks: count(({ onet, noc }) => onet?.duties.length || noc?.duties.length),
  };
}

export function buildOccupationalCatalog(tablesFolder: string): RoleKnowledgeCatalog {
  const tables = openTables(tablesFolder);
  const onetTables = readOnet(tables);
  const nocTables = readNoc(tables);
  const matchOnet = createMatcher(onetTables?.occupations ?? []);
  const matchNoc = createMatcher(nocTables?.occupations ?? []);

  function roleOf(profile: DirectoryProfile): RoleKnowledge {
    const [onetCode, nocCode] = RELATED_OCCUPATIONS[profile.id] ?? [];
    const onet = matchOnet(profile, onetCode);
    const noc = matchNoc(profile, nocCode);
    return {
      roleId: profile.id,
      roleName: profile.name,
      title: profile.title,
      industryId: profile.industryId,
      organizationSpecific: false,
      version: DIRECTORY_VERSION,
      curriculumType: 'public-occupational-grounding',
      ...charterOf(profile),
      sectorGuides: profile.industryId === 'scouts-youth' ? SECTOR_GUIDES : [],
      sourceMatchStatus: matchStatus([onet?.confidence, noc?.confidence]),
      onet,
      noc,
    };
  }

  const roles = AI_DIRECTORY.map(roleOf);
  return {
    schema: ROLE_KNOWLEDGE_SCHEMA,
    generatedAt: GENERATED_AT,
    source: {
      onet: onetTables?.classification ?? null,
      noc: nocTables?.classification ?? null,
      fileSha256: tables.digests,
    },
    summary: summaryOf(roles),
    roles,
  };
}
