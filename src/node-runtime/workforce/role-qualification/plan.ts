// Every question and criterion follows from the directory and the catalog alone, so that its digest
// proves which scenario a review used.

import { cutText } from '../../../public/common/text.js';
import { AI_DIRECTORY, directoryPreset } from '../../../public/workforce/ai-directory.js';
import { sha256Hex } from '../../common/digests.js';
import { roleKnowledge } from '../occupational-standards.js';

export const QUALIFICATION_VERSION = 'wovent.professional-assessment.v1';
const SCENARIOS = 3;

export function assessmentPlan(roleId: string) {
  const profile = directoryPreset(roleId);
  const role = roleKnowledge(roleId);
  if (!profile || !role) throw new Error('Unknown Wovent professional role');
  const ids = new Set(role.assessment.map(({ id }) => id));
  if (role.assessment.length !== SCENARIOS || ids.size !== SCENARIOS) {
    throw new Error('Role lacks all independent competency assessment scenarios');
  }

  const { title, industryId } = profile;
  const mission = cutText(role.roleMission || profile.mission, 320);
  const deliverable = cutText(role.acceptance || 'a verifiable controlled work product', 300);
  const duty = cutText(role.onet?.duties[0] || role.noc?.duties[0] || mission, 170);

  const scenarios = role.assessment.map((entry) => {
    const sentences = [
      `Specialist assessment for ${title} [${roleId}] in ${industryId}.`,
      entry.question.trim(),
      `Produce this role-specific work product: ${deliverable}.`,
      `Apply the role mandate: ${mission}.`,
      `Check a relevant duty: ${duty}.`,
      'Show source evidence, failure/exception handling, acceptance tests and exactly which actions require a qualified human.',
    ];
    const question = cutText(sentences.join(' '), 1550);
    const criteria = [
      ...entry.rubric,
      `Delivers the actual ${title} artifact: ${cutText(deliverable, 170)}`,
      'Uses job-specific evidence and documented exceptions; no fabricated completed actions',
    ];
    return {
      id: entry.id,
      question,
      criteria,
      requiresProfessionalReview: role.humanGate,
      promptSha256: sha256Hex(question),
      criteriaSha256: sha256Hex(criteria.join('|')),
    };
  });

  return {
    schema: QUALIFICATION_VERSION,
    roleId,
    title,
    industryId,
    occupationalMapping: role.sourceMatchStatus,
    scenarios,
    assessed: false,
    subjectMatterCompetenceVerified: false,
    regulatedRoleHumanReviewRequired: role.humanGate,
    permittedExternalActions: [],
    minimumAcceptedScenarios: SCENARIOS,
  } as const;
}

export type AssessmentScenario = ReturnType<typeof assessmentPlan>['scenarios'][number];

export const allRoleAssessmentPlans = () => AI_DIRECTORY.map(({ id }) => assessmentPlan(id));
