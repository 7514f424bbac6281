// A second layer of teaching for the maker's employees, which ties each to volumes of the corporate
// policy binder. Lessons name a volume's letter, title and digest, never its contents. The caller
// supplies the digests and commits the changes; nothing in Wovent does either yet.

import {
  type FeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { isSha256Hex } from '../../../public/common/identifiers.js';
import { cutText, textOf } from '../../../public/common/text.js';
import type { EmployeePlaybook } from '../../../public/packs/maker/krt-employee-playbooks.js';
import {
  firstSourcePath,
  isLessonLength,
  readMakerRoster,
} from '../../../public/packs/maker/maker-roster.js';
import { KRT_ADVANCED_PACK, policySourceKey } from '../../../public/packs/maker/pack-ids.js';
import {
  countOf,
  createPlanner,
  DIGEST_OF_CONTENT,
  type PackWorkspace,
} from '../../../public/packs/pack-planner.js';
import { sha256Hex } from '../../common/digests.js';
import { POLICY_MODULES, policySourceMap } from './krt-advanced-curriculum/texts.js';

export { KRT_ADVANCED_PACK };

const MOST_VOLUMES = 10;
const FEWEST_KNOWN_VOLUMES = 20;

/** Plain substrings: "ip" and "hr" also match inside longer words. */
const VOLUME_RULES = [
  [/document|archive|record|template|corra|retention/, ['F', 'A']],
  [
    /software|engineer|source|devops|release|code|ios|android|qa|unity|build|database|cloud|network|node|kelvo|testing/,
    ['I', 'Q'],
  ],
  [
    /privacy|security|tenant|identity|encryption|compliance|cyber|auth|fraud|risk|audit/,
    ['N', 'R', 'O'],
  ],
  [/finance|account|tax|pricing|budget|cash|profit|cost|treasury/, ['D', 'F']],
  [/legal|law|contract|governance|board|corporate|ip|license|procure/, ['A', 'H']],
  [/hr|personnel|human resource|onboard|hiring|employment|people/, ['B', 'R']],
  [/marketing|customer|sales|support|communications|campaign/, ['E']],
  [/gis|geology|3d|piva5|zetra9|map|research|experiment|survey|terrain/, ['G', 'I']],
  [/operations|supplier|asset|distribution|vendor|purchase/, ['S', 'J']],
] as const;

const REFUSALS = {
  notMaker: 'KRT advanced employee training is isolated to the verified corporation',
  wrongSize: 'Expected exact KRT workforce of 53; do not silently merge other tenant roles',
  noPlaybook: (name: string) => `Role-specific KRT playbook missing: ${name}`,
  noProject: (key: string) => `Project source not registered: ${key}`,
};

/** The letters of the volumes that bear on a role. */
export function rolePolicyVolumes(
  name: string,
  { project, mandate, workflow }: Pick<EmployeePlaybook, 'project' | 'mandate' | 'workflow'>,
  role = '',
): string[] {
  const text = [name, role, project, mandate, workflow].join(' ').toLowerCase();
  const chosen = VOLUME_RULES.flatMap(([words, letters]) => (words.test(text) ? letters : []));
  return [...new Set(['M', 'T', ...chosen])].slice(0, MOST_VOLUMES);
}

function evidenceLine(volumes: Readonly<Record<string, unknown>>, wanted: string): string {
  const { letter, title, sha256 } = fieldsOf(volumes[wanted]);
  if (!isSha256Hex(sha256)) {
    throw new Error(`Policy volume ${wanted} lacks a verified source digest`);
  }
  return `${textOf(letter)} · ${textOf(title)} · SHA256:${sha256}`;
}

/** `policyEvidence` has, by letter, each volume's `letter`, `title` and `sha256`. */
export function buildKRTAdvancedSourcePlan(
  workspace: PackWorkspace,
  policyEvidence: unknown,
  now = '2026-11-19T00:00:00Z',
  maker: FeatureOrganization = MAKER_ORGANIZATION,
) {
  const roster = readMakerRoster(workspace, maker, REFUSALS);
  const known = fieldsOf(policyEvidence);
  if (Object.keys(known).length < FEWEST_KNOWN_VOLUMES) {
    throw new Error('Policy binder evidence not provided');
  }
  const planner = createPlanner(workspace);

  const summary = roster.employees.map((employee) => {
    const [name, role] = [textOf(employee.values.name), textOf(employee.values.role)];
    const playbook = roster.playbookOf(employee);
    const project = roster.projectOf(playbook);
    const volumes = rolePolicyVolumes(name, playbook, role);
    const sourcePath = firstSourcePath(project);
    const facts = {
      playbook,
      sourcePath,
      letters: volumes.join(','),
      evidence: volumes.map((letter) => evidenceLine(known, letter)).join('\n'),
      identity: `Stavenor. Role: ${name} — ${role}. Primary product: ${textOf(project.values.title)} (registry key ${playbook.project}).\n`,
    };
    const sourceRef = [
      'KRT corporate PDF source metadata only; human verification mandatory',
      `Project source: ${sourcePath || 'not yet validated'}`,
      `Policy binder source volumes: ${facts.letters}`,
    ].join(' | ');
    const subject = { employeeId: employee.id, employeeName: name };

    for (const { moduleId, kind, title, paragraphs } of POLICY_MODULES) {
      const trainingKey = `${KRT_ADVANCED_PACK}:${employee.id}:${moduleId}`;
      if (planner.has('ai-training', 'trainingKey', trainingKey)) continue;
      const content = [facts.identity, ...paragraphs(facts)].join('\n\n');
      if (!isLessonLength(content)) throw new Error('Invalid advanced lesson length');
      planner.add('ai-training', {
        ...subject,
        scopeOrganizationId: workspace.id,
        title: `${title} — ${name}`,
        moduleId,
        kind,
        content,
        sourceRef: cutText(sourceRef, 1200),
        sourceSha256: DIGEST_OF_CONTENT,
        reviewState: 'pending',
        packVersion: KRT_ADVANCED_PACK,
        trainingKey,
        sourceVerification: 'file hash verified, policy content not reviewed',
        provenance: 'KRT corporate policy binder metadata and canonical software portfolio',
        professionalCertification: false,
        modelWeightsUpdated: false,
        externalActionsAuthorized: false,
        submittedAt: now,
      });
    }
    planner.addOnce('ai-knowledge', 'krtAdvancedSourceKey', {
      ...subject,
      title: `KRT role source control — ${name}`,
      content: policySourceMap(facts),
      sourceSha256: DIGEST_OF_CONTENT,
      scopeOrganizationId: workspace.id,
      reviewState: 'pending',
      krtAdvancedSourceKey: policySourceKey(employee.id),
      sourceType: 'corporate-policy-source-lead',
      dataClassification: 'internal-metadata-only',
      approvedForAIAccess: false,
      modelWeightsUpdated: false,
      externalActionsAuthorized: false,
      createdAt: now,
    });
    return { name, role, project: playbook.project, volumes };
  });

  const changes = planner.changesHashedBy(sha256Hex);
  return {
    pack: KRT_ADVANCED_PACK,
    changes,
    employeeCount: summary.length,
    trainingCount: countOf(changes, 'ai-training'),
    knowledgeCount: countOf(changes, 'ai-knowledge'),
    summary,
  };
}
