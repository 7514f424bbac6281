// Organizations as a tree of parents and children. A link says who belongs together; it adds no
// member, moves no data, hands over no key and grants nothing.

import { fieldsOf } from '../../public/common/fields.js';
import { isUuid } from '../../public/common/identifiers.js';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import { isoTime } from '../common/time.js';
import { organizationById, userById } from './auth-service/database.js';
import type { AccountDatabase, OrganizationRecord } from './auth-service/records.js';
import { roleIn } from './auth-service/sessions.js';
import { organizationManagerId } from './auth-service/views.js';
import {
  decideHandoff,
  proposeHandoff,
  sanitizeHandoff,
} from './organization-hierarchy/handoffs.js';
import { decideLink, requestLink, unlink } from './organization-hierarchy/links.js';
import { type HierarchyCall, levelsBelow, refuse } from './organization-hierarchy/tree.js';

export const WOVENT_HIERARCHY_SCHEMA = 'wovent.organization-hierarchy.v1';

const PATH =
  /^\/api\/orgs\/([0-9a-f-]{36})\/hierarchy(?:\/([a-z-]+))?(?:\/([0-9a-f-]{36}))?(?:\/(accept|reject|revoke))?$/;

/** The AI manager of one organization. A parent organization has no authority over it. */
const veskManager = (organization: OrganizationRecord) => ({
  id: organizationManagerId(organization),
  organizationId: organization.id,
  role: 'organization-vesk-manager',
  memoryScope: 'organization-encrypted-workspace',
  executionQueueScope: 'organization-scoped-durable-graph',
  independentFromParent: true,
  externalActionGrantsInherited: false,
});

const publicBranch = (organization: OrganizationRecord, viewedId: string) => ({
  id: organization.id,
  name: organization.name,
  kind: organization.kind,
  parentOrganizationId: organization.parentOrganizationId ?? null,
  branchRole: organization.id === viewedId ? 'current' : 'approved-linked-organization',
  employeeCount: 'not-shared',
  documents: 'not-shared',
  veskManager: veskManager(organization),
});

/** What a member sees of the organizations around theirs; open requests are for owners and admins. */
function viewBranch({ database, callerId, organizationId }: HierarchyCall) {
  const organization = organizationById(database.orgs, organizationId);
  const role = roleIn(organization, callerId);
  if (!organization || !role) throw refuse(403, 'Current organization membership required');
  const parent = organizationById(database.orgs, organization.parentOrganizationId ?? '');
  // Whoever sees no tree that is too deep can't part from the child that makes it so.
  const below = levelsBelow(database.orgs, organization);
  const manages = OWNERS_AND_ADMINS.includes(role);
  const pendingLinks = database.hierarchyRequests.filter(
    ({ state, childOrganizationId, parentOrganizationId }) =>
      manages &&
      state === 'pending' &&
      [childOrganizationId, parentOrganizationId].includes(organizationId),
  );
  const handoffs = database.hierarchyHandoffs.filter(
    ({ state, fromOrganizationId, toOrganizationId }) =>
      manages &&
      state !== 'revoked' &&
      [fromOrganizationId, toOrganizationId].includes(organizationId),
  );
  /** What one organization asks of another or hands to it, by the names of all who take part. */
  const exchange = (id: string, from: string, to: string, userId: string) => ({
    id,
    from: organizationById(database.orgs, from)?.name ?? '',
    to: organizationById(database.orgs, to)?.name ?? '',
    by: userById(database.users, userId)?.displayName ?? '',
  });
  return {
    schema: WOVENT_HIERARCHY_SCHEMA,
    organization: publicBranch(organization, organizationId),
    parent: parent ? publicBranch(parent, organizationId) : null,
    children: below.found.map(({ organization: each, depth }) => ({
      id: each.id,
      name: each.name,
      kind: each.kind,
      depth,
      parentOrganizationId: each.parentOrganizationId ?? null,
      veskManager: veskManager(each),
    })),
    childrenAreComplete: below.isWhole,
    pendingLinks,
    handoffs: handoffs.map(sanitizeHandoff),
    // Whoever decides belongs to one side only, and can't look up the other's name.
    exchanges: [
      ...pendingLinks.map((link) =>
        exchange(
          link.id,
          link.childOrganizationId,
          link.parentOrganizationId,
          link.requestedByUserId,
        ),
      ),
      ...handoffs.map((handoff) =>
        exchange(
          handoff.id,
          handoff.fromOrganizationId,
          handoff.toOrganizationId,
          handoff.initiatedByUserId,
        ),
      ),
    ],
    linkGrantsAccessToData: false,
    sourceOrganizationDataMigrated: false,
  };
}

export type HierarchyBranch = ReturnType<typeof viewBranch>;

/** The hierarchy as one user may see and change it, within one transaction on the accounts. */
export function createOrganizationHierarchy(
  accounts: AccountDatabase,
  callerId: string,
  now: () => number = Date.now,
) {
  if (!Array.isArray(accounts.orgs) || !isUuid(callerId)) {
    throw refuse(500, 'Invalid trusted organization registry');
  }
  const database = Object.assign(accounts, {
    hierarchyRequests: accounts.hierarchyRequests ?? [],
    hierarchyHandoffs: accounts.hierarchyHandoffs ?? [],
  });
  const callFor = (organizationId: string, body: unknown): HierarchyCall => ({
    database,
    callerId,
    organizationId,
    body: fieldsOf(body),
    at: isoTime(now()),
  });
  return {
    branch: (organizationId: string): HierarchyBranch => viewBranch(callFor(organizationId, {})),

    /** Serves one request; nothing when the path is no address of the hierarchy. */
    handle(path: string, method: string, body: unknown): object | undefined {
      const [, organizationId, action, record, decision] = PATH.exec(path) ?? [];
      if (organizationId === undefined) return undefined;
      const call = callFor(organizationId, body);
      if (record === undefined && decision === undefined) {
        switch (`${method} ${action ?? ''}`) {
          case 'GET ':
          case 'GET tree':
            return viewBranch(call);
          case 'DELETE parent':
            return unlink(call);
          case 'POST link-requests':
            return requestLink(call);
          case 'POST handoffs':
            return proposeHandoff(call);
          default:
        }
      }
      if (method === 'POST' && record !== undefined) {
        const answers = decision === 'accept' || decision === 'reject';
        if (action === 'link-requests' && answers) return decideLink(call, record, decision);
        if (action === 'handoffs' && (answers || decision === 'revoke')) {
          return decideHandoff(call, record, decision);
        }
      }
      throw refuse(405, 'Unsupported hierarchy request');
    },
  };
}
