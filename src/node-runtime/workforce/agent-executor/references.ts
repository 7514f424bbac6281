// What a request gets besides the employee's own approved evidence, where the node has the service.

import {
  type FeatureOrganization,
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { is } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import type { MaterializedRecord } from '../../../public/log/core.js';
import { MANAGER_ROLE, MANAGER_TEMPLATE } from '../../../public/workforce/named-employees.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { hasErrorCode } from '../../common/files.js';
import { importOnce } from '../../common/load-once.js';
import { refusal } from '../../common/refusal.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import { isManager, presentEmployees } from '../employees.js';
import type { EvidenceItem, ReasoningRequest } from '../reasoning.js';
import type { Task } from './task.js';

const directory = importOnce(() => import('../../../public/workforce/ai-directory.js'));

/** Lessons that people drew from the employee's earlier work. */
export type RetrieveReviewedExperience = (query: {
  readonly organizationId: string;
  readonly employeeId: string;
  readonly requester: ManagerPrincipal;
  readonly question: string;
  readonly max: number;
}) => Promise<{
  readonly professionalCompetenceCertified: boolean;
  readonly evidence: readonly EvidenceItem[];
}>;

export interface PublicTrainingReader {
  retrieve(query: {
    readonly roleId: string;
    readonly question: string;
    readonly max: number;
  }): Promise<{ readonly available: boolean; readonly evidence: readonly object[] }>;
}

/** Where in the maker's own files a part of an answer came from. */
export interface CompanyReference {
  readonly title: string;
  readonly sourcePath: string;
  readonly sourceSha256: string;
  readonly documentStatus: string;
}

/** The maker's own files, for its manager alone. */
export interface MakerCorpus<Reference extends CompanyReference = CompanyReference> {
  retrieveKRTReferences(query: {
    readonly organization: LoadedOrganization;
    readonly agent: MaterializedRecord;
    readonly requester: ManagerPrincipal;
    readonly question: string;
  }): Promise<readonly Reference[]>;
  toVESKEvidence(reference: Reference): EvidenceItem;
}

/** One of these files, and what a request gets of it. */
export interface CompanyFile {
  readonly reference: CompanyReference;
  readonly row: EvidenceItem;
}

export async function reviewedExperience(
  { organization, employee, requester, text }: Task,
  retrieve?: RetrieveReviewedExperience,
): Promise<readonly EvidenceItem[]> {
  if (!retrieve || isManager(employee)) return [];
  const scope = { organizationId: organization.orgId, employeeId: employee.id };
  const found = await retrieve({ ...scope, requester, question: text, max: 2 });
  const { evidence } = found;
  const InScope = is.object({
    professionalCompetenceCertified: is.oneOf(false),
    evidence: is.list(
      is.object({
        organizationId: is.oneOf(scope.organizationId),
        employeeId: is.oneOf(scope.employeeId),
        professionalCompetenceCertified: is.oneOf(false),
        approved: is.oneOf(true),
      }),
    ),
  });
  if (evidence.length > 0 && !InScope(found)) {
    throw refusal(403, 'TELK experience escaped authorized review scope');
  }
  return evidence;
}

export async function publicReferences(
  { employee, text }: Task,
  reader?: PublicTrainingReader,
): Promise<Partial<ReasoningRequest>> {
  const roleId = textOf(employee.values.templateId);
  if (!reader || roleId === MANAGER_TEMPLATE || isManager(employee)) return {};
  // The reader fails for a role that is not in the directory, which would fail the tasks of all
  // custom employees.
  const { directoryPreset } = await directory();
  if (!directoryPreset(roleId)) return {};
  const { available, evidence } = await reader.retrieve({ roleId, question: text, max: 3 });
  return {
    ...(available && { publicOccupationalReferences: evidence }),
    publicTrainingExpertQualified: false,
  };
}

export async function companyReferences(
  { organization, employee, requester, text }: Task,
  corpus: MakerCorpus,
  maker: FeatureOrganization = MAKER_ORGANIZATION,
): Promise<readonly CompanyFile[]> {
  const isMakersManager = (each: MaterializedRecord): boolean =>
    each.values.name === 'VESK' && isManager(each) && each.values.templateId === MANAGER_ROLE;
  if (!isFeatureOrganization(maker, organization.org)) return [];
  const managers = presentEmployees(organization, isMakersManager);
  if (!managers.some(({ id }) => id === employee.id)) return [];
  const found = await corpus
    .retrieveKRTReferences({ organization, agent: employee, requester, question: text })
    .catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return [];
      throw error;
    });
  return found.map((each) => {
    const { title, sourcePath, sourceSha256, documentStatus } = each;
    const reference = { title, sourcePath, sourceSha256, documentStatus };
    return { reference, row: corpus.toVESKEvidence(each) };
  });
}
