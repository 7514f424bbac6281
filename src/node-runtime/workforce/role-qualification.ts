// Assessments of a role: a sealed plan of three scenarios, a technical screen of one answer, and the
// sum of the screens. None of it certifies anything; that takes a human expert's review.

import { assessmentPlan } from './role-qualification/plan.js';
import type { ScreenPacket } from './role-qualification/screen.js';

export {
  type AssessmentScenario,
  allRoleAssessmentPlans,
  assessmentPlan,
  QUALIFICATION_VERSION,
} from './role-qualification/plan.js';
export { screenRoleResponse } from './role-qualification/screen.js';

/** Sums a role's screens; of several for one scenario the last counts. */
export function aggregateQualificationEvidence(
  roleId: string,
  packets: readonly Pick<ScreenPacket, 'roleId' | 'scenarioId' | 'technicalPassed'>[] = [],
) {
  const { scenarios } = assessmentPlan(roleId);
  const kept = scenarios.flatMap(
    ({ id }) =>
      packets.findLast((packet) => packet.roleId === roleId && packet.scenarioId === id) ?? [],
  );
  const allScenariosSubmitted = kept.length === scenarios.length;
  const technicalReviewPassed =
    allScenariosSubmitted && kept.every((packet) => packet.technicalPassed);
  const stateWhenComplete = technicalReviewPassed
    ? 'independent-expert-review-required'
    : 'technical-retest-required';
  return {
    roleId,
    assessmentCount: scenarios.length,
    submitted: kept.length,
    allScenariosSubmitted,
    technicalReviewPassed,
    domainReviewerSigned: false,
    practisingQualificationValidated: false,
    state: allScenariosSubmitted ? stateWhenComplete : 'incomplete-scenario-evidence',
    certified: false,
  } as const;
}
