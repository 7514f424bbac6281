// Gives an AI employee a few duties of its occupation from a public corpus on the host. They are
// context only: never approved evidence, and a model may not cite them.

import { resolve } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import { cutText, textOf } from '../../../public/common/text.js';
import { directoryPreset } from '../../../public/workforce/ai-directory.js';
import { LONGEST_QUESTION } from '../../workforce/reasoning.js';
import { corpusRefusal, openCorpus } from './expert-training-source-reader/corpus.js';

/** The corpus's folder in the data root, unless a setting names another. */
export const EXPERT_SOURCE_FOLDER = 'Wovent_TELK_Expert_Training_20261120';

const ROLE_INDEX = '00_INDEX/ALL_516_AI_EMPLOYEES.json';

const isQuery = is.object({
  roleId: is.text({ pattern: /^[a-z0-9][a-z0-9-]{2,110}$/ }),
  question: is.text({ max: LONGEST_QUESTION }),
  max: is.integer({ min: 1, max: 5 }),
});
const isRoleIndex = is.list(is.anything, { min: 516, max: 516 });
const isVerifiedMapping = is.oneOf('title-matched', 'verified-exact-occupation');
const isUsableCase = is.object({
  exactSourceDuty: is.text({ min: 20, max: 650 }),
  caseId: is.anything,
});

/** How many of the question's words occur in a duty. */
export function rankDuty(duty: string, question: string): number {
  const terms = new Set(
    question
      .toLowerCase()
      .match(/[a-z]{4,}/g)
      ?.slice(0, 50),
  );
  const text = duty.toLowerCase();
  return [...terms].filter((term) => text.includes(term)).length;
}

/** The verified files of one role, each of which must name that role. */
async function readRole(corpus: Awaited<ReturnType<typeof openCorpus>>, roleId: string) {
  const index = await corpus.verifiedFile(ROLE_INDEX);
  if (!isRoleIndex(index.value)) throw corpusRefusal('incomplete training directory');
  const { path } = fieldsOf(index.value.find((entry) => fieldsOf(entry).id === roleId));
  if (
    typeof path !== 'string' ||
    !path.startsWith('02_INDUSTRIES/') ||
    !path.endsWith(`/${roleId}`)
  ) {
    throw corpusRefusal('training role directory does not bind the requested employee');
  }

  const identity = fieldsOf((await corpus.verifiedFile(`${path}/01_IDENTITY_AND_JOB.json`)).value);
  if (
    identity.id !== roleId ||
    identity.currentExpertQualification !== 'NOT_QUALIFIED' ||
    identity.privateOrganizationDataIncluded !== false
  ) {
    throw corpusRefusal('training role identity cannot be verified');
  }

  const coverage = fieldsOf(
    (await corpus.verifiedFile(`${path}/13_FULL_SOURCE_COVERAGE.json`)).value,
  );
  if (coverage.roleId !== roleId || coverage.professionallyCertified !== false) {
    throw corpusRefusal('public occupational sources cannot certify professional expertise');
  }

  const { value, sha256 } = await corpus.verifiedFile(`${path}/11_REAL_SOURCE_TASK_CASEBOOK.json`);
  const casebook = fieldsOf(value);
  if (casebook.roleId !== roleId || !Array.isArray(casebook.cases)) {
    throw corpusRefusal('occupational duties not bound to this role');
  }

  return {
    indexSha256: index.sha256,
    title: textOf(identity.title),
    isMapped:
      isVerifiedMapping(identity.occupationalMapping) &&
      casebook.sourceRoleMapping === identity.occupationalMapping,
    cases: casebook.cases.filter(isUsableCase),
    sourceSha256: sha256,
    sourcePublisherURL: cutText(textOf(casebook.originalPublisherURL), 300),
  };
}

export function createExpertTrainingSourceReader({
  root: givenRoot,
  maxFileBytes = 400_000,
}: {
  readonly root: string;
  readonly maxFileBytes?: number;
}) {
  const isFileLimit = is.integer({ min: 20_000, max: 1_000_000 });
  if (!is.text({ min: 1 })(givenRoot) || !isFileLimit(maxFileBytes)) {
    throw new Error('Fixed trusted training root and bounded file sizes are required');
  }
  const root = resolve(givenRoot);

  async function retrieve({
    roleId,
    question = '',
    max = 3,
  }: {
    readonly roleId: string;
    readonly question?: string;
    readonly max?: number;
  }) {
    if (!isQuery({ roleId, question, max }) || !directoryPreset(roleId)) {
      throw corpusRefusal('employee role or retrieval query not authorized', 403);
    }
    const corpus = await openCorpus(root, maxFileBytes);
    const role = await readRole(corpus, roleId);
    const nothing = {
      roleId,
      available: false,
      reason: 'UNVERIFIED_OCCUPATION_MAPPING',
      expertQualified: false,
      publicSourceOnly: true,
      sourceCount: 0,
      corpusManifestFile: role.indexSha256,
      evidence: [],
    } as const;
    if (!role.isMapped) return nothing;

    const evidence = role.cases
      .map(({ exactSourceDuty: duty, caseId }, number) => ({
        duty,
        caseId: textOf(caseId) || String(number),
        score: rankDuty(duty, question),
      }))
      .sort((a, b) => b.score - a.score)
      .slice(0, max)
      .map(({ duty, caseId }) => ({
        organizationId: null,
        roleId,
        title: `${role.title} — candidate O*NET occupational task ${caseId}`,
        id: `public-occupation:${roleId}:${caseId}`,
        approved: false,
        expertQualified: false,
        publicReferenceOnly: true,
        sourceType: 'public-occupational-duty-candidate',
        sourceSha256: role.sourceSha256,
        sourcePublisherURL: role.sourcePublisherURL,
        content: cutText(
          `Official occupational task candidate (mapping REQUIRES independent expert review): ${duty} Source: O*NET. This is not a proven completed task, approved current standard, company-private instruction, tool grant or professional qualification.`,
          900,
        ),
      }));
    const available = evidence.length > 0;
    return {
      ...nothing,
      available,
      reason: available ? 'PUBLIC_ROLE_SOURCE_RETRIEVED' : 'NO_MATCHED_OCCUPATIONAL_TASK',
      sourceCount: evidence.length,
      trainingManifestCreatedAt: corpus.createdAt,
      evidence,
    };
  }

  return { root, retrieve };
}
