// Lessons that owners and admins draw from an employee's signed work, and that reach that employee's
// later tasks. Only people's words are ever handed on, never a model's.

import { randomUUID } from 'node:crypto';
import type { Fields } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { bothEnds, compareTexts, cutText, textOf } from '../../../public/common/text.js';
import { isGenuineWork } from '../../../public/workforce/vouched.js';
import { sha256Hex } from '../../common/digests.js';
import type { WithLock } from '../../common/queue-lock.js';
import { refusalsOf } from '../../common/refusal.js';
import { isoTime } from '../../common/time.js';
import { isAdministrator } from '../../workforce/administrator.js';
import { activeEmployee } from '../../workforce/employees.js';
import { type NodeAuthority, resultDigest } from '../../workforce/node-authority.js';
import { LONGEST_QUESTION } from '../../workforce/reasoning.js';
import type { Asker } from '../../workforce/unattended-work.js';
import {
  type LoadedOrganization,
  type LoadOrganization,
  liveRecord,
} from '../../workspace/organization-loader.js';
import { isLesson, isSourceReference, relevanceTo } from './reviewed-experience/lesson-text.js';
import { currentLessons, unusedLessons } from './reviewed-experience/lessons-in-use.js';
import { openLedger } from './shared/evidence-files.js';
import { SEALED_STORES } from './shared/sealed-stores.js';
import { proveWorklog } from './shared/signed-work.js';

const { schema } = SEALED_STORES.lessons;
export const TELK_REVIEWED_EXPERIENCE_SCHEMA = schema;

const refuse = refusalsOf('TELK_EXPERIENCE');

/**
 * The status lists all lessons in force, but a revoked one only while it is among this many latest
 * reviews.
 */
const LATEST_REVIEWS = 100;

const isVerdict = is.oneOf('accepted', 'corrected', 'rejected');

function requireReviewer({ organizationId, requester }: Asker): void {
  if (!isUuidInAnyCase(organizationId) || !isAdministrator(requester, organizationId)) {
    throw refuse(403, 'authenticated organization owner/admin required');
  }
}

function reviewableWorklog(organization: LoadedOrganization, worklogId: unknown): Fields {
  if (!isUuidInAnyCase(worklogId)) throw refuse(400, 'valid completed worklog id required');
  const record = liveRecord(organization, 'ai-worklog', worklogId);
  // Reviewers read the worklog's text, which its receipt doesn't cover completely, so the worklog
  // must be genuine too.
  const worklog = record && isGenuineWork(organization.standing, record) ? record.values : {};
  const { employeeId, nodeTaskId } = worklog;
  const organizationId = is.oneOf(organization.orgId);
  const Reviewable = is.object({
    organizationId,
    mode: is.oneOf('vesk-managed-autonomous-internal-work'),
    executionNodeSigned: is.oneOf(true),
    externalActionsExecuted: is.oneOf(false),
    employeeId: isUuidInAnyCase,
    nodeTaskId: isUuidInAnyCase,
    nodeReceiptSignature: is.text(),
    nodeReceipt: is.object({
      organizationId,
      employeeId: is.oneOf(employeeId),
      taskId: is.oneOf(nodeTaskId),
      outcome: is.oneOf('review-required'),
    }),
  });
  if (!Reviewable(worklog)) {
    throw refuse(409, 'no authentic internal reviewable VESK task for this worklog');
  }
  if (!activeEmployee(organization, employeeId)) {
    throw refuse(409, 'employee no longer belongs to this organization');
  }
  return worklog;
}

export function createTELKReviewedExperience(options: {
  readonly root: string;
  readonly authority: NodeAuthority;
  readonly withLock: WithLock;
  readonly loadOrganization: LoadOrganization;
  readonly clock?: () => number;
}) {
  const { root, authority, withLock, loadOrganization, clock = Date.now } = options;
  const now = (): string => isoTime(clock());
  const ledger = openLedger(root, SEALED_STORES.lessons, {
    refuse: (text) => refuse(503, text),
    identity: 'encrypted experience ledger invalid',
    authentication: 'experience ledger authentication failed',
    plaintext: 'encrypted experience ledger malformed',
    content: 'experience ledger size invalid',
    full: () => refuse(429, 'organization experience capacity reached'),
  });

  async function record(
    order: Asker &
      Readonly<Partial<Record<'worklogId' | 'verdict' | 'lesson' | 'sourceReference', unknown>>>,
  ) {
    const { organizationId, requester, worklogId, verdict, lesson, sourceReference = '' } = order;
    requireReviewer(order);
    if (!isVerdict(verdict)) throw refuse(400, 'human feedback verdict required');
    if (!isLesson(lesson)) {
      throw refuse(400, 'Feedback lesson invalid, unsafe or not specific enough');
    }
    if (!isSourceReference(sourceReference)) throw refuse(400, 'review source reference invalid');

    return withLock(organizationId, async () => {
      const organization = await loadOrganization(organizationId);
      const worklog = reviewableWorklog(organization, worklogId);
      const receipt = await proveWorklog({ authority, organizationId, requester }, worklog, {
        otherJob: () => refuse(403, 'worklog has no independently verifiable node task'),
      });
      const earlier = await ledger.read(organization);
      if (earlier.some((each) => each.worklogId === worklogId && !each.revokedAt)) {
        throw refuse(409, 'worklog already reviewed; revoke before correction');
      }
      const experience = {
        id: randomUUID(),
        schema,
        organizationId,
        worklogId,
        taskId: receipt.taskId,
        employeeId: receipt.employeeId,
        employeeName: cutText(textOf(worklog.employeeName), 90),
        reviewerUserId: requester.userId,
        verdict,
        lesson: lesson.trim(),
        lessonSha256: sha256Hex(lesson.trim()),
        sourceReference: sourceReference.trim(),
        sourceReceiptSha256: resultDigest(receipt),
        reviewedAt: now(),
        organizationScoped: true,
        professionalCompetenceCertified: false,
        modelOutputApprovedWithoutHuman: false,
        sourceType: 'human-reviewed-employee-experience',
        revokedAt: null,
      };
      await ledger.save(organization, [...earlier, experience]);
      return {
        schema,
        organizationId,
        experienceId: experience.id,
        worklogId,
        verdict,
        reviewedBy: requester.userId,
        storedEncrypted: true,
        independentlyCertifiedProfessional: false,
        retrievalEligible: verdict !== 'rejected',
      } as const;
    });
  }

  async function revoke(order: Asker & { readonly experienceId?: unknown }) {
    const { organizationId, requester, experienceId } = order;
    requireReviewer(order);
    if (!isUuidInAnyCase(experienceId)) throw refuse(400, 'experience id required');
    await withLock(organizationId, async () => {
      const organization = await loadOrganization(organizationId);
      const records = await ledger.read(organization);
      const place = records.findIndex(({ id }) => id === experienceId);
      const found = records[place];
      if (!found) throw refuse(404, 'experience record does not exist');
      if (found.revokedAt) return;
      const revoked = { ...found, revokedAt: now(), revokedByUserId: requester.userId };
      await ledger.save(organization, records.with(place, revoked));
    });
    return { organizationId, experienceId, revoked: true } as const;
  }

  async function retrieve(
    query: Asker & {
      readonly employeeId: string;
      readonly question?: string;
      readonly max?: number;
    },
  ) {
    const { organizationId, employeeId, question = '', max = 3 } = query;
    requireReviewer(query);
    if (
      !isUuidInAnyCase(employeeId) ||
      question.length > LONGEST_QUESTION ||
      !is.integer({ min: 1, max: 5 })(max)
    ) {
      throw refuse(400, 'invalid specialist memory query');
    }
    const organization = await loadOrganization(organizationId);
    if (!activeEmployee(organization, employeeId)) throw refuse(403, 'employee no longer enrolled');
    const relevance = relevanceTo(question);
    const evidence = currentLessons(organization, employeeId, await ledger.read(organization))
      .map((found) => ({ found, score: relevance(found.lesson) }))
      .sort(
        (a, b) =>
          b.score - a.score ||
          compareTexts(b.found.reviewedAt, a.found.reviewedAt) ||
          compareTexts(a.found.id, b.found.id),
      )
      .slice(0, max)
      .map(({ found }) => ({
        id: `telk-reviewed-experience:${found.id}`,
        organizationId,
        employeeId,
        title: 'Human-reviewed internal work feedback',
        content: found.lesson,
        sourceType: 'organization-reviewed-experience',
        sourceWorklogId: found.worklogId,
        reviewedByUserId: found.reviewerUserId,
        sourceSha256: found.lessonSha256,
        approved: true as const,
        professionalCompetenceCertified: false,
      }));
    return {
      schema,
      organizationId,
      employeeId,
      trainingWeightsChanged: false,
      professionalCompetenceCertified: false,
      evidence,
    } as const;
  }

  async function status(query: Asker) {
    const { organizationId } = query;
    requireReviewer(query);
    const organization = await loadOrganization(organizationId);
    const records = await ledger.read(organization);
    const unused = unusedLessons(organization, records);
    return {
      schema,
      organizationId,
      total: records.length,
      active: records.filter(({ revokedAt }) => !revokedAt).length,
      rejected: records.filter(({ verdict }) => verdict === 'rejected').length,
      professionalCompetenceCertified: false,
      privateTenantEncrypted: true,
      latestReviewAt: records.at(-1)?.reviewedAt ?? null,
      // A lesson in force is listed however old it is, since its id is needed to revoke it.
      reviewed: records
        .filter(({ revokedAt }, place) => !revokedAt || place >= records.length - LATEST_REVIEWS)
        .map((each) => ({
          experienceId: each.id,
          worklogId: each.worklogId,
          employeeId: each.employeeId,
          verdict: each.verdict,
          reviewedAt: each.reviewedAt,
          revoked: Boolean(each.revokedAt),
          // Several lessons may stem from the same employee and the same matter, and one of them is to be revoked. There can
          // be a thousand, and pages ask often, so only enough to recognize one.
          lesson: each.revokedAt ? null : bothEnds(textOf(each.lesson), 160),
          unusedLesson: unused.get(textOf(each.id)) ?? null,
        })),
    } as const;
  }

  return { record, revoke, retrieve, status };
}

export type ReviewedExperience = ReturnType<typeof createTELKReviewedExperience>;
