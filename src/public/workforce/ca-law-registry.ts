// The node runs this module too.

// Canadian statutes and official guidance in plain language, and the rules that pick those which
// matter to an organization and a task. The register informs people and AI employees; it grants no
// permission and certifies nothing.

import type { LegalOrganization } from './ca-law-registry/profile.js';
import { selectCanadianLaws } from './ca-law-registry/selection.js';

export type { LawEntry } from './ca-law-registry/entries.js';
export {
  type LegalOrganization,
  type LegalProfile,
  legalApplicabilityWarnings,
  legalProfile,
} from './ca-law-registry/profile.js';
export { CANADIAN_LAW_ENTRIES, selectCanadianLaws } from './ca-law-registry/selection.js';

export const CANADIAN_LAW_PACK_VERSION = '2026-11-19.ca.1';
const VERIFICATION_DATE = '2026-11-19';

/** The selected laws as pieces of evidence that go with an AI employee's request. */
export const legalSourcePack = (organization?: LegalOrganization, task?: string, limit?: number) =>
  selectCanadianLaws({ organization, task, limit }).map((entry) => ({
    id: entry.id,
    title: entry.name,
    content: entry.text,
    sourceUrl: entry.url,
    sourceType: 'public-canadian-law' as const,
    jurisdiction: entry.scope,
    verificationDate: VERIFICATION_DATE,
  }));

export type LegalSourceItem = ReturnType<typeof legalSourcePack>[number];
