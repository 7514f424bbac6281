// Which lessons reach their employee's tasks: those whose reviewer still has that right, and whose work is
// still on record.

import type { Fields } from '../../../../public/common/fields.js';
import { isOwnerOrAdmin } from '../../../../public/common/roles.js';
import { type Infer, is } from '../../../../public/common/shapes.js';
import { memberByUserId } from '../../../accounts/auth-service/database.js';
import { sha256Hex } from '../../../common/digests.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { claimedReceipt, worklogsOf } from '../shared/signed-work.js';

/** A lesson that may be used in a task, judged by its own record alone. */
const StandingLesson = is.object({
  id: is.text(),
  organizationId: is.text(),
  worklogId: is.text(),
  taskId: is.text(),
  employeeId: is.text(),
  reviewerUserId: is.text(),
  verdict: is.oneOf('accepted', 'corrected'),
  lesson: is.text(),
  lessonSha256: is.digest,
  reviewedAt: is.text(),
  professionalCompetenceCertified: is.oneOf(false),
  revokedAt: is.oneOf(null),
});
type StandingLesson = Infer<typeof StandingLesson>;

/** An employee's lessons that are in use. */
export function currentLessons(
  organization: LoadedOrganization,
  employeeId: string,
  records: readonly Fields[],
): StandingLesson[] {
  const own = records
    .filter(StandingLesson)
    .filter((each) => each.organizationId === organization.orgId && each.employeeId === employeeId);
  // Every task asks, and most employees have no lesson.
  if (own.length === 0) return [];
  const tasks = new Set(
    worklogsOf(organization)
      .filter((each) => each.employeeId === employeeId && each.executionNodeSigned === true)
      .filter((each) => claimedReceipt(each).taskId === each.nodeTaskId)
      .map(({ nodeTaskId }) => nodeTaskId),
  );
  return own.filter(({ reviewerUserId, taskId, lesson, lessonSha256 }) => {
    const role = memberByUserId(organization.org.members, reviewerUserId)?.role;
    return isOwnerOrAdmin(role) && tasks.has(taskId) && sha256Hex(lesson) === lessonSha256;
  });
}

/**
 * The lessons that count as active and reach nobody all the same: their reviewer has lost that right, or
 * their work is gone. Somebody else can teach them again.
 */
export function unusedLessons(organization: LoadedOrganization, records: readonly Fields[]) {
  const standing = records.filter(StandingLesson);
  const employeeIds = new Set(standing.map(({ employeeId }) => employeeId));
  const used = new Set(
    [...employeeIds]
      .map((id) => [id, standing.filter(({ employeeId }) => employeeId === id)] as const)
      .flatMap(([id, own]) => currentLessons(organization, id, own))
      .map(({ id }) => id),
  );
  return new Map(standing.filter(({ id }) => !used.has(id)).map(({ id, lesson }) => [id, lesson]));
}
