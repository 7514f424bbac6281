// Links between organizations: the child's owner asks, the parent's owner decides, either one unlinks.

import { randomUUID } from 'node:crypto';
import { hasOnlyFields } from '../../../public/common/fields.js';
import { readUuid } from '../../../public/common/identifiers.js';
import { organizationById } from '../auth-service/database.js';
import { addRow, changeRow, changeRows } from '../auth-service/lists.js';
import type { LinkRequest, OrganizationRecord } from '../auth-service/records.js';
import { isOwner } from '../auth-service/sessions.js';
import { type HierarchyCall, noCycle, refuse, setParent } from './tree.js';

/** The organization of the path, when the caller owns it. */
export function ownedOrganization({
  database,
  callerId,
  organizationId,
}: HierarchyCall): OrganizationRecord {
  const organization = organizationById(database.orgs, organizationId);
  if (!organization || !isOwner(organization, callerId)) {
    throw refuse(403, 'Current organization owner required');
  }
  return organization;
}

export function requestLink(call: HierarchyCall) {
  const child = ownedOrganization(call);
  const { database, callerId, body, at } = call;
  const parentOrganizationId = readUuid(body.parentOrganizationId);
  if (!hasOnlyFields(body, ['parentOrganizationId']) || parentOrganizationId === null) {
    throw refuse(400, 'One valid parent organization ID required');
  }
  const parent = organizationById(database.orgs, parentOrganizationId);
  if (!parent) throw refuse(404, 'Selected parent organization is not available');
  noCycle(database.orgs, child, parent);
  if (child.parentOrganizationId) throw refuse(409, 'This organization is already linked');
  const waits = database.hierarchyRequests.some(
    ({ state, childOrganizationId }) => state === 'pending' && childOrganizationId === child.id,
  );
  if (waits) throw refuse(409, 'One pending parent request per organization');
  const request: LinkRequest = {
    id: randomUUID(),
    childOrganizationId: child.id,
    parentOrganizationId: parent.id,
    state: 'pending',
    requestedByUserId: callerId,
    createdAt: at,
    resolvedAt: null,
  };
  database.hierarchyRequests = addRow(
    database.hierarchyRequests,
    request,
    ({ state, requestedByUserId }) => state !== 'pending' && requestedByUserId === callerId,
  );
  return {
    request,
    parentConsentRequired: true,
    membersAdded: false,
    organizationKeysTransferred: false,
  };
}

export function decideLink(call: HierarchyCall, requestId: string, decision: 'accept' | 'reject') {
  const parent = ownedOrganization(call);
  const { database, callerId, body, at } = call;
  const request = database.hierarchyRequests.find(
    ({ id, state, parentOrganizationId }) =>
      id === requestId && state === 'pending' && parentOrganizationId === parent.id,
  );
  if (!request) throw refuse(404, 'Pending parent-owner approval not found');
  if (!hasOnlyFields(body, [])) throw refuse(400, 'Approval requires an empty body');
  const child = organizationById(database.orgs, request.childOrganizationId);
  if (!child) throw refuse(404, 'Child organization missing');
  if (decision === 'accept') {
    noCycle(database.orgs, child, parent);
    if (child.parentOrganizationId) throw refuse(409, 'Child already has a parent');
    setParent(database, child, parent.id, at);
  }
  const state = decision === 'accept' ? 'accepted' : 'rejected';
  database.hierarchyRequests = changeRow(database.hierarchyRequests, request, {
    state,
    resolvedAt: at,
    resolvedByUserId: callerId,
  });
  return {
    state,
    childOrganizationId: child.id,
    parentOrganizationId: parent.id,
    noInheritedPermissions: true,
    organizationKeysUnchanged: true,
  };
}

/**
 * Removes an organization from its parent. Open requests that name it are closed, and what the two
 * had handed to each other is revoked. Handoffs with its former siblings are checked when they are
 * used.
 */
export function unlink(call: HierarchyCall) {
  const { database, callerId, organizationId, at } = call;
  const child = organizationById(database.orgs, organizationId);
  if (!child) throw refuse(404, 'Linked organization not found');
  const parentId = child.parentOrganizationId;
  if (!parentId) throw refuse(409, 'No parent to unlink');
  const parent = organizationById(database.orgs, parentId);
  if (!parent || !(isOwner(child, callerId) || isOwner(parent, callerId))) {
    throw refuse(403, 'Owner of either linked organization required');
  }
  setParent(database, child, null, at);
  database.hierarchyRequests = changeRows(
    database.hierarchyRequests,
    ({ state, childOrganizationId, parentOrganizationId }) =>
      state === 'pending' && [childOrganizationId, parentOrganizationId].includes(child.id),
    { state: 'cancelled', resolvedAt: at },
  );
  database.hierarchyHandoffs = changeRows(
    database.hierarchyHandoffs,
    ({ state, fromOrganizationId: from, toOrganizationId: to }) =>
      state !== 'revoked' &&
      ((from === child.id && to === parent.id) || (from === parent.id && to === child.id)),
    { state: 'revoked', revokedAt: at },
  );
  return {
    ok: true,
    unlinked: child.id,
    formerParent: parent.id,
    handoffsRevoked: true,
    workspaceDataRetained: true,
  };
}
