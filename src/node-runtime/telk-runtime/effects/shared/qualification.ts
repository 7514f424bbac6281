// A person's assessment of an employee's real work against the scenarios of its role. The reviewer is
// never the one who requested that work, and a review counts only for as long as its evidence holds.
// A profile says what the evidence of its roles is; nothing here certifies anybody.

import { randomUUID } from 'node:crypto';
import type { Fields } from '../../../../public/common/fields.js';
import { isSha256Hex, isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { is } from '../../../../public/common/shapes.js';
import type { MaterializedRecord } from '../../../../public/log/core.js';
import type { ManagerPrincipal } from '../../../accounts/auth-service/principals.js';
import type { AuthService } from '../../../accounts/auth-service.js';
import { importOnce } from '../../../common/load-once.js';
import type { WithLock } from '../../../common/queue-lock.js';
import type { Refuse } from '../../../common/refusal.js';
import { isAdministrator } from '../../../workforce/administrator.js';
import { activeEmployee } from '../../../workforce/employees.js';
import type { NodeAuthority } from '../../../workforce/node-authority.js';
import type { AssessmentScenario } from '../../../workforce/role-qualification.js';
import {
  type LoadedOrganization,
  type LoadOrganization,
  liveRecord,
} from '../../../workspace/organization-loader.js';
import { openLedger } from './evidence-files.js';
import type { Wording } from './sealed-file.js';
import type { Ledger } from './sealed-stores.js';
import type { TaskRequest } from './skill.js';

export const SCENARIO_COUNT = 3;

const REFUSED_WORD =
  /\b(?:password|credential|api[\s-]?key|secret|patient|diagnosis|medical record|SIN|social insurance|private youth|credit card|bank account)\b/i;

const isDecision = is.oneOf('accepted', 'rejected');
const CriterionDecisions = is.list(
  is.object({ criterion: is.text(), decision: is.oneOf('pass', 'fail', 'not-observed') }),
);

const isFindings = (notes: unknown): notes is string =>
  is.text({ max: 1200 })(notes) && notes.trim().length >= 60 && !REFUSED_WORD.test(notes);

export interface QualificationServices {
  readonly root: string;
  readonly authority: NodeAuthority;
  readonly loadOrganization: LoadOrganization;
  readonly resolvePrincipal: AuthService['currentAIPrincipal'];
  readonly withLock: WithLock;
}

/** One work product of an employee, for one reviewer: the `requester` of whatever is verified. */
export interface Artifact extends TaskRequest {
  readonly organization: LoadedOrganization;
  readonly employee: MaterializedRecord;
  readonly employeeId: string;
  readonly roleId: string;
  /** The evidence on which a review was or will be based. An inspection has none yet. */
  readonly expected?: { readonly evidenceSha256: unknown; readonly roleId: string };
}

interface Assessment {
  readonly scenario: AssessmentScenario;
  readonly decision: 'accepted' | 'rejected';
  readonly notes: string;
  readonly criterionDecisions: readonly { readonly criterion: string; readonly decision: string }[];
}

type Occasion =
  | 'badReviewer'
  | 'notAdministrator'
  | 'badInspection'
  | 'inactiveAtInspection'
  | 'badReview'
  | 'unknownScenario'
  | 'criteriaUnassessed'
  | 'criteriaUnpassed'
  | 'inactiveAtReview'
  | 'reviewedTwice'
  | 'scenarioAccepted'
  | 'ledgerFull'
  | 'badEmployee'
  | 'noSuchEmployee';

export interface Profile<Evidence> {
  readonly roles: readonly string[];
  readonly refuse: Refuse;
  readonly texts: Readonly<Record<Occasion, string>> & {
    /**
     * Refuses an employee who has none of the profile's roles. A profile with several roles needs
     * it, since the employee's own role then decides which scenarios apply.
     */
    readonly otherRole?: string;
    /**
     * The refusal of a source on which another scenario was accepted. Without this text, that is
     * allowed.
     */
    readonly sameSource?: string;
  };
  readonly store: Ledger;
  readonly wording: Wording;
  /** Whether a scenario that has been accepted is closed to later rejections as well. */
  readonly closesAcceptedScenario: boolean;
  /** Verifies the work anew. Refuses what is not as expected, and a reviewer who requested it. */
  evidence(artifact: Artifact): Promise<Evidence>;
  /** Refuses to accept work that may only be rejected. */
  requireAcceptable?(evidence: Evidence): void;
  /** Whether a stored review names this evidence, beyond its digest. */
  isReviewOf?(review: Fields, evidence: Evidence): boolean;
  /** What a stored review says beside what all of them say. */
  record(evidence: Evidence): Fields;
}

/** All but the organization and the reviewer may come straight from a request. */
export interface ReviewerQuery extends Fields {
  readonly organizationId: string;
  readonly reviewerUserId: string;
}

/** What every stored review says. */
const reviewOf = (schema: string, artifact: Artifact, assessment: Assessment) => ({
  schema,
  id: randomUUID(),
  organizationId: artifact.organizationId,
  employeeId: artifact.employeeId,
  roleId: artifact.roleId,
  graphTaskId: artifact.graphTaskId,
  scenarioId: assessment.scenario.id,
  criteriaSha256: assessment.scenario.criteriaSha256,
  reviewerUserId: artifact.requester.userId,
  decision: assessment.decision,
  notes: assessment.notes,
  criterionDecisions: assessment.criterionDecisions,
  reviewedAt: new Date().toISOString(),
  revokedAt: null,
  professionalCompetenceCertified: false,
});

/** The role catalogs are large, and a node on which nobody reviews does without them. */
const roleQualification = importOnce(() => import('../../../workforce/role-qualification.js'));

async function scenariosOf(roleId: string): Promise<readonly AssessmentScenario[]> {
  const { assessmentPlan } = await roleQualification();
  return assessmentPlan(roleId).scenarios;
}

export function createQualification<Evidence>(
  services: QualificationServices,
  profile: Profile<Evidence>,
) {
  const { root, authority, loadOrganization, resolvePrincipal, withLock } = services;
  const { roles, refuse, texts } = profile;
  const full = () => refuse(429, texts.ledgerFull);
  const ledger = openLedger(root, profile.store, { ...profile.wording, full });

  async function reviewer(organizationId: string, userId: unknown): Promise<ManagerPrincipal> {
    if (!isUuidInAnyCase(organizationId) || !isUuidInAnyCase(userId))
      throw refuse(400, texts.badReviewer);
    const principal = await resolvePrincipal(organizationId, userId);
    if (!isAdministrator(principal, organizationId)) throw refuse(403, texts.notAdministrator);
    return principal;
  }

  /** An employee in one of the profile's roles, also a revoked one; else null. */
  async function specialist(organizationId: string, employeeId: string) {
    const organization = await loadOrganization(organizationId);
    const employee = liveRecord(organization, 'ai-employee', employeeId);
    const roleId = roles.find((role) => role === employee?.values.templateId);
    if (!employee || !roleId) return null;
    return { authority, organization, organizationId, employee, employeeId, roleId };
  }

  async function activeSpecialist(organizationId: string, employeeId: string, inactive: string) {
    const found = await specialist(organizationId, employeeId);
    if (!found || !activeEmployee(found.organization, employeeId)) throw refuse(403, inactive);
    return found;
  }

  async function roleToAssess(organizationId: string, employeeId: string): Promise<string> {
    const roleId = texts.otherRole
      ? (await specialist(organizationId, employeeId))?.roleId
      : roles[0];
    if (!roleId) throw refuse(403, texts.otherRole ?? texts.inactiveAtReview);
    return roleId;
  }

  function readCriteria({ criteria }: AssessmentScenario, given: unknown, decision: unknown) {
    if (
      !CriterionDecisions(given) ||
      given.length !== criteria.length ||
      given.some(({ criterion }, place) => criterion !== criteria[place])
    ) {
      throw refuse(422, texts.criteriaUnassessed);
    }
    if (decision === 'accepted' && given.some((each) => each.decision !== 'pass')) {
      throw refuse(422, texts.criteriaUnpassed);
    }
    // Copies only these two fields. Any other would enter the ledger without the checks that the
    // notes must pass.
    return given.map((each) => ({ criterion: each.criterion, decision: each.decision }));
  }

  const isOfSameWorker = (
    review: Fields,
    other: Pick<Artifact, 'employeeId' | 'roleId'> | Fields,
  ) => review.employeeId === other.employeeId && review.roleId === other.roleId;

  function requireFirstOfItsKind(review: Fields, earlier: readonly Fields[]): void {
    const live = earlier.filter(({ revokedAt }) => !revokedAt);
    if (live.some(({ graphTaskId }) => graphTaskId === review.graphTaskId)) {
      throw refuse(409, texts.reviewedTwice);
    }
    if (review.decision !== 'accepted' && !profile.closesAcceptedScenario) return;
    const accepted = live.filter(
      (each) => each.decision === 'accepted' && isOfSameWorker(each, review),
    );
    if (accepted.some(({ scenarioId }) => scenarioId === review.scenarioId)) {
      throw refuse(409, texts.scenarioAccepted);
    }
    if (texts.sameSource && accepted.some(({ sourceId }) => sourceId === review.sourceId)) {
      throw refuse(409, texts.sameSource);
    }
  }

  async function inspect(query: ReviewerQuery) {
    const { organizationId, employeeId, graphTaskId } = query;
    const requester = await reviewer(organizationId, query.reviewerUserId);
    if (!isUuidInAnyCase(employeeId) || !isUuidInAnyCase(graphTaskId)) {
      throw refuse(400, texts.badInspection);
    }
    const found = await activeSpecialist(organizationId, employeeId, texts.inactiveAtInspection);
    const artifact: Artifact = { ...found, graphTaskId, requester };
    const evidence = await profile.evidence(artifact);
    const scenarios = (await scenariosOf(found.roleId)).map(
      ({ id, question, criteria, criteriaSha256 }) => ({ id, question, criteria, criteriaSha256 }),
    );
    const about = { schema: profile.store.schema, organizationId, employeeId, graphTaskId };
    return { about, artifact, evidence, scenarios };
  }

  /** Completes with the stored review. */
  async function evaluate(order: ReviewerQuery): Promise<Fields> {
    const { organizationId, employeeId, graphTaskId, evidenceSha256, decision, notes } = order;
    const requester = await reviewer(organizationId, order.reviewerUserId);
    if (
      !isUuidInAnyCase(employeeId) ||
      !isUuidInAnyCase(graphTaskId) ||
      !isSha256Hex(evidenceSha256) ||
      !isDecision(decision) ||
      !isFindings(notes)
    ) {
      throw refuse(400, texts.badReview);
    }
    const roleId = await roleToAssess(organizationId, employeeId);
    const scenario = (await scenariosOf(roleId)).find(({ id }) => id === order.scenarioId);
    if (!scenario) throw refuse(400, texts.unknownScenario);
    const criterionDecisions = readCriteria(scenario, order.criterionDecisions, decision);
    const assessment = { scenario, decision, notes: notes.trim(), criterionDecisions };

    return withLock(organizationId, async () => {
      const found = await activeSpecialist(organizationId, employeeId, texts.inactiveAtReview);
      const artifact = { ...found, graphTaskId, requester, expected: { evidenceSha256, roleId } };
      const evidence = await profile.evidence(artifact);
      if (decision === 'accepted') profile.requireAcceptable?.(evidence);
      const earlier = await ledger.read(found.organization);
      const review = {
        ...reviewOf(profile.store.schema, artifact, assessment),
        ...profile.record(evidence),
      };
      requireFirstOfItsKind(review, earlier);
      await ledger.save(found.organization, [...earlier, review]);
      return review;
    });
  }

  /** Whether a stored review would pass today, with its own reviewer. */
  async function stillHolds(
    worker: Omit<Artifact, 'graphTaskId' | 'requester'>,
    scenarios: readonly AssessmentScenario[],
    review: Fields,
  ): Promise<boolean> {
    const { graphTaskId, evidenceSha256, decision } = review;
    const scenario = scenarios.find(
      ({ id, criteriaSha256 }) =>
        id === review.scenarioId && criteriaSha256 === review.criteriaSha256,
    );
    if (!scenario || !isUuidInAnyCase(graphTaskId)) return false;
    try {
      readCriteria(scenario, review.criterionDecisions, decision);
      const requester = await reviewer(worker.organizationId, review.reviewerUserId);
      const expected = { evidenceSha256, roleId: worker.roleId };
      const evidence = await profile.evidence({ ...worker, graphTaskId, requester, expected });
      if (decision === 'accepted') profile.requireAcceptable?.(evidence);
      return profile.isReviewOf?.(review, evidence) ?? true;
    } catch {
      return false;
    }
  }

  async function status({ organizationId, reviewerUserId, employeeId }: ReviewerQuery) {
    await reviewer(organizationId, reviewerUserId);
    if (!isUuidInAnyCase(employeeId)) throw refuse(400, texts.badEmployee);
    const worker = await specialist(organizationId, employeeId);
    if (!worker) throw refuse(404, texts.noSuchEmployee);
    const scenarios = await scenariosOf(worker.roleId);
    const reviews = (await ledger.read(worker.organization)).filter(
      (review) => !review.revokedAt && isOfSameWorker(review, worker),
    );
    let valid = 0;
    /** The source of each scenario that counts. The earlier review wins. */
    const counted = new Map<unknown, unknown>();
    for (const review of reviews) {
      if (!(await stillHolds(worker, scenarios, review))) continue;
      valid += 1;
      const { decision, scenarioId, sourceId } = review;
      const isSourceUsed = texts.sameSource && [...counted.values()].includes(sourceId);
      if (decision === 'accepted' && !counted.has(scenarioId) && !isSourceUsed) {
        counted.set(scenarioId, sourceId);
      }
    }
    const { schema } = profile.store;
    return {
      about: { schema, organizationId, employeeId, roleId: worker.roleId },
      /** Reviews whose evidence still holds, accepted or rejected. */
      valid,
      invalidated: reviews.length - valid,
      acceptedScenarios: counted.size,
      missingScenarioIds: scenarios.map(({ id }) => id).filter((id) => !counted.has(id)),
    };
  }

  return { inspect, evaluate, status };
}
