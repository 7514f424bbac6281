// The tree of linked organizations: who is below whom, and which links may be made.

import { refusalsOf } from '../../common/refusal.js';
import { childOrganizations } from '../auth-service/database.js';
import { changeRow } from '../auth-service/lists.js';
import type { AccountDatabase, OrganizationRecord } from '../auth-service/records.js';

const MAX_DEPTH = 12;
const MAX_DESCENDANTS = 500;

export const refuse = refusalsOf('WOVENT_HIERARCHY');

/** The account database with the hierarchy's own lists in place. */
type HierarchyDatabase = AccountDatabase &
  Required<Pick<AccountDatabase, 'hierarchyRequests' | 'hierarchyHandoffs'>>;

export interface HierarchyCall {
  readonly database: HierarchyDatabase;
  readonly callerId: string;
  readonly organizationId: string;
  readonly body: Readonly<Record<string, unknown>>;
  /** The moment of the request. */
  readonly at: string;
}

/** Whether two organizations are parent and child, or children of the same parent. */
export const relation = (left: OrganizationRecord, right: OrganizationRecord): boolean =>
  left.parentOrganizationId === right.id ||
  right.parentOrganizationId === left.id ||
  (Boolean(left.parentOrganizationId) && left.parentOrganizationId === right.parentOrganizationId);

export interface Descendant {
  readonly organization: OrganizationRecord;
  /** 1 for a direct child. */
  readonly depth: number;
}

/**
 * What is below an organization, level by level, as far as the tree may reach. `isWhole` is false when
 * more lies below that, or when the tree comes back to an organization.
 */
export function levelsBelow(
  organizations: readonly OrganizationRecord[],
  start: OrganizationRecord,
) {
  const seen = new Set([start.id]);
  const found: Descendant[] = [];
  let isWhole = true;
  // The list grows while it is walked, which makes it the queue as well.
  const queue: Descendant[] = [{ organization: start, depth: 0 }];
  for (const { organization: parent, depth } of queue) {
    for (const organization of childOrganizations(organizations, parent.id)) {
      if (seen.has(organization.id) || depth >= MAX_DEPTH) {
        isWhole = false;
        continue;
      }
      seen.add(organization.id);
      const descendant = { organization, depth: depth + 1 };
      found.push(descendant);
      queue.push(descendant);
    }
  }
  return { found, isWhole };
}

/** Everything below an organization. Refuses a tree that is too deep or comes back to itself. */
function descendants(
  organizations: readonly OrganizationRecord[],
  start: OrganizationRecord,
): readonly Descendant[] {
  const { found, isWhole } = levelsBelow(organizations, start);
  if (!isWhole) throw refuse(409, 'Invalid organization hierarchy cycle/depth');
  return found;
}

/** Refuses a link that would close a circle, replace another parent or make the tree too large. */
export function noCycle(
  organizations: readonly OrganizationRecord[],
  child: OrganizationRecord,
  parent: OrganizationRecord,
): void {
  if (child.id === parent.id) throw refuse(400, 'An organization cannot parent itself');
  if (child.parentOrganizationId && child.parentOrganizationId !== parent.id) {
    throw refuse(409, 'Organization already linked; unlink before changing parents');
  }
  if (descendants(organizations, child).some(({ organization }) => organization.id === parent.id)) {
    throw refuse(409, 'Organization link would create a cycle');
  }
  const below = descendants(organizations, parent);
  if (below.length > MAX_DESCENDANTS || below.some(({ depth }) => depth === MAX_DEPTH)) {
    throw refuse(409, 'Organization hierarchy exceeds bounded depth');
  }
}

/** An organization under a parent, or under none. */
export const withParent = (
  organization: OrganizationRecord,
  parentOrganizationId: string | null,
  at: string,
): OrganizationRecord => ({ ...organization, parentOrganizationId, hierarchyUpdatedAt: at });

/** Puts a stored organization under a parent, or under none. */
export function setParent(
  database: AccountDatabase,
  organization: OrganizationRecord,
  parentOrganizationId: string | null,
  at: string,
): void {
  const moved = withParent(organization, parentOrganizationId, at);
  database.orgs = changeRow(database.orgs, organization, moved);
}
