// Finds references in the maker's corporate documents, for its manager alone and only when an owner
// or admin asks. The documents are only read, and each reference says in its own text that it
// proves nothing.

import {
  type FeatureOrganization,
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { is } from '../../../public/common/shapes.js';
import { cutText, textOf } from '../../../public/common/text.js';
import type { MaterializedRecord } from '../../../public/log/core.js';
import { MANAGER_ROLE } from '../../../public/workforce/named-employees.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { refusal } from '../../common/refusal.js';
import { readSetting } from '../../common/settings.js';
import { isAdministrator } from '../../workforce/administrator.js';
import { isManager } from '../../workforce/employees.js';
import { type EvidenceItem, LONGEST_QUESTION } from '../../workforce/reasoning.js';
import { type LoadedOrganization, liveRecord } from '../../workspace/organization-loader.js';
import { type CorpusEntry, rankCorpus } from './krt-company-knowledge/corpus.js';
import { bestPart } from './krt-company-knowledge/scoring.js';

export { scoreKRTChunk } from './krt-company-knowledge/scoring.js';

export const { id: KRT_ORGANIZATION_ID, name: KRT_ORGANIZATION_NAME } = MAKER_ORGANIZATION;

const SOURCE_TYPE = 'krt-owner-authorized-local-file';
const MOST_REFERENCES = 3;
const LONGEST_CONTENT = 1200;

const isNamedManager = (employee: MaterializedRecord | null): boolean =>
  employee?.values.name === 'VESK' && isManager(employee);

export function assertKRTOnlyVESK(
  organization: LoadedOrganization,
  agent: MaterializedRecord,
  requester: ManagerPrincipal,
  maker: FeatureOrganization = MAKER_ORGANIZATION,
): true {
  if (organization.orgId !== maker.id || !isFeatureOrganization(maker, organization.org)) {
    throw refusal(403, 'KRT company knowledge is unavailable outside its Wovent organization');
  }
  if (!agent.id || !isNamedManager(agent) || agent.values.templateId !== MANAGER_ROLE) {
    throw refusal(403, "KRT company knowledge is restricted to this organization's VESK manager");
  }
  if (!isNamedManager(liveRecord(organization, 'ai-employee', agent.id))) {
    throw refusal(403, 'Unregistered Wovent VESK assistant');
  }
  if (!isAdministrator(requester, maker.id) || requester.organizationName !== maker.name) {
    throw refusal(403, 'KRT owner/admin membership is required for company evidence');
  }
  return true;
}

function referenceTo(entry: CorpusEntry, question: string) {
  const caution =
    'Unverified corporate source reference, NOT proof of legal adoption. ' +
    `Original: ${entry.source} ; modified ${textOf(entry.modifiedUtc) || 'unknown'}\n`;
  const passage = bestPart(entry.content, question, LONGEST_CONTENT - caution.length);
  return {
    organizationId: entry.organizationId,
    id: `krt-doc:${entry.contentSha256.slice(0, 20)}`,
    title: cutText(entry.title, 130),
    content: cutText(caution + passage, LONGEST_CONTENT),
    sourcePath: entry.source,
    sourceSha256: entry.sourceSha256,
    contentSha256: entry.contentSha256,
    documentStatus: entry.documentStatus,
    sourceType: SOURCE_TYPE,
    approved: true,
  };
}

type KRTReference = ReturnType<typeof referenceTo>;

/** The best passage of each of up to three source files. Without a corpus path there are none. */
export async function retrieveKRTReferences(
  query: {
    readonly organization: LoadedOrganization;
    readonly agent: MaterializedRecord;
    readonly requester: ManagerPrincipal;
    readonly question: unknown;
  },
  {
    corpusPath = readSetting('KRT_CORPUS_PATH'),
    maxEvidence = MOST_REFERENCES,
    maker = MAKER_ORGANIZATION,
  }: {
    readonly corpusPath?: string;
    readonly maxEvidence?: number;
    readonly maker?: FeatureOrganization;
  } = {},
): Promise<readonly KRTReference[]> {
  const { organization, agent, requester, question } = query;
  assertKRTOnlyVESK(organization, agent, requester, maker);
  const isUsable = is.text({ max: LONGEST_QUESTION })(question) && question.trim().length >= 6;
  if (!isUsable || !corpusPath) return [];
  const ranking = await rankCorpus(corpusPath, maker.id, question);
  return ranking
    .slice(0, Math.min(MOST_REFERENCES, Math.max(1, maxEvidence)))
    .map((entry) => referenceTo(entry, question));
}

export function toVESKEvidence(
  reference: KRTReference,
  maker: FeatureOrganization = MAKER_ORGANIZATION,
): EvidenceItem {
  const { organizationId, id, title, content, approved } = reference;
  if (organizationId !== maker.id || !is.oneOf(true)(approved)) {
    throw refusal(403, 'Unscoped corporate evidence rejected');
  }
  return {
    organizationId,
    id: cutText(id, 100),
    title: cutText(title, 150),
    content: cutText(content, LONGEST_CONTENT),
    approved,
    sourceType: SOURCE_TYPE,
  };
}
