// What the owners of linked organizations hand to each other: reports, requests and proposals in
// words. Accepting one executes nothing and grants nothing.

import { randomUUID } from 'node:crypto';
import { hasOnlyFields } from '../../../public/common/fields.js';
import { isSha256Hex, readUuid } from '../../../public/common/identifiers.js';
import { sha256Hex } from '../../common/digests.js';
import { classifyVESKInternalWork } from '../../common/internal-work-policy.js';
import { organizationById } from '../auth-service/database.js';
import { addRow, changeRow } from '../auth-service/lists.js';
import { isPlainText } from '../auth-service/people.js';
import type { HandoffKind, ManagerHandoff } from '../auth-service/records.js';
import { ownedOrganization } from './links.js';
import { type HierarchyCall, refuse, relation } from './tree.js';

const MAX_PENDING = 500;
/** Whoever has fewer may go on when the node is full: one person can have filled it alone. */
const FEW_PENDING = 50;
/**
 * The check for protected data takes 12 to 900 characters, so a long summary is checked in two
 * parts.
 */
const SCREENED = 900;
const SCREENED_FROM = 12;

const HANDOFF_KINDS: readonly unknown[] = [
  'management-report',
  'delegation-request',
  'shared-service',
  'role-transfer',
] satisfies readonly HandoffKind[];

const isHandoffKind = (value: unknown): value is HandoffKind => HANDOFF_KINDS.includes(value);

/** How both sides see a handoff. */
export const sanitizeHandoff = (handoff: ManagerHandoff) => ({
  id: handoff.id,
  fromOrganizationId: handoff.fromOrganizationId,
  toOrganizationId: handoff.toOrganizationId,
  kind: handoff.kind,
  title: handoff.title,
  summary: handoff.summary,
  state: handoff.state,
  createdAt: handoff.createdAt,
  approvedAt: handoff.approvedAt ?? null,
  revokedAt: handoff.revokedAt ?? null,
  approvedByUserId: handoff.approvedByUserId ?? null,
  sourceReceiptSha256: handoff.sourceReceiptSha256 ?? null,
  sourceEmployeeId: handoff.sourceEmployeeId ?? null,
  integritySha256: handoff.integritySha256,
  provenance: 'authenticated-organization-owner-not-cryptographically-signed',
  executable: false,
  grantsInherited: false,
});

const isTextOf = (value: unknown, shortest: number, longest: number): value is string => {
  if (typeof value !== 'string' || !isPlainText(value)) return false;
  const { length } = value.trim();
  return length >= shortest && length <= longest;
};

/** A proposal's fields in their stored form. */
function readProposal(body: HierarchyCall['body']) {
  const { kind, title, summary, sourceReceiptSha256 } = body;
  const toOrganizationId = readUuid(body.toOrganizationId);
  const sourceEmployeeId = readUuid(body.sourceEmployeeId);
  const known = hasOnlyFields(body, [
    'toOrganizationId',
    'kind',
    'title',
    'summary',
    'sourceReceiptSha256',
    'sourceEmployeeId',
  ]);
  const namesEmployee =
    kind === 'role-transfer' ? sourceEmployeeId !== null : body.sourceEmployeeId === undefined;
  const namesReceipt = sourceReceiptSha256 === undefined || isSha256Hex(sourceReceiptSha256);
  if (
    !known ||
    toOrganizationId === null ||
    !isHandoffKind(kind) ||
    !isTextOf(title, 5, 120) ||
    !isTextOf(summary, 15, 1200) ||
    !namesEmployee ||
    !namesReceipt
  ) {
    throw refuse(400, 'Valid scoped VESK manager handoff required');
  }
  return {
    toOrganizationId,
    kind,
    title,
    summary: summary.trim(),
    sourceReceiptSha256: sourceReceiptSha256 ?? null,
    sourceEmployeeId,
  };
}

export function proposeHandoff(call: HierarchyCall) {
  const source = ownedOrganization(call);
  const { database, callerId, body, at } = call;
  const proposal = readProposal(body);
  const { title, summary, kind } = proposal;
  const screened = [title, summary.slice(0, SCREENED), summary.slice(-SCREENED)];
  const safe = screened
    .filter(({ length }) => length >= SCREENED_FROM)
    .every((text) => classifyVESKInternalWork(text).safeForSharedAssignment);
  if (!safe) throw refuse(403, 'Protected data cannot enter a manager handoff');
  const receiver = organizationById(database.orgs, proposal.toOrganizationId);
  if (!receiver || receiver.id === source.id || !relation(source, receiver)) {
    throw refuse(403, 'Organizations must have an accepted parent/child or sibling relationship');
  }
  const pending = database.hierarchyHandoffs.filter(({ state }) => state === 'pending');
  const own = pending.filter(({ initiatedByUserId }) => initiatedByUserId === callerId);
  if (pending.length >= MAX_PENDING && own.length >= FEW_PENDING) {
    throw refuse(429, 'Pending handoff capacity exceeded');
  }
  const signed = {
    id: randomUUID(),
    from: source.id,
    to: receiver.id,
    kind,
    title: title.trim(),
    summary,
    createdAt: at,
  };
  const handoff: ManagerHandoff = {
    id: signed.id,
    fromOrganizationId: source.id,
    toOrganizationId: receiver.id,
    kind,
    title: signed.title,
    summary,
    sourceReceiptSha256: proposal.sourceReceiptSha256,
    sourceEmployeeId: proposal.sourceEmployeeId,
    state: 'pending',
    initiatedByUserId: callerId,
    createdAt: at,
    approvedAt: null,
    revokedAt: null,
    integritySha256: sha256Hex(JSON.stringify(signed)),
  };
  database.hierarchyHandoffs = addRow(
    database.hierarchyHandoffs,
    handoff,
    ({ state, initiatedByUserId }) => state !== 'pending' && initiatedByUserId === callerId,
  );
  return { handoff: sanitizeHandoff(handoff), recipientAcceptanceRequired: true };
}

export function decideHandoff(
  call: HierarchyCall,
  handoffId: string,
  decision: 'accept' | 'reject' | 'revoke',
) {
  const organization = ownedOrganization(call);
  const { database, callerId, body, at } = call;
  const handoff = database.hierarchyHandoffs.find(
    ({ id, fromOrganizationId, toOrganizationId }) =>
      id === handoffId && [fromOrganizationId, toOrganizationId].includes(organization.id),
  );
  if (!handoff) throw refuse(404, 'Manager handoff unavailable');
  if (!hasOnlyFields(body, [])) throw refuse(400, 'Handoff decision requires an empty body');
  let changes: Partial<ManagerHandoff>;
  if (decision === 'revoke') {
    if (handoff.state !== 'pending' && handoff.state !== 'accepted') {
      throw refuse(409, 'Handoff cannot be revoked');
    }
    changes = { state: 'revoked', revokedAt: at };
  } else {
    if (handoff.toOrganizationId !== organization.id) {
      throw refuse(403, 'Recipient organization owner must accept');
    }
    if (handoff.state !== 'pending') throw refuse(409, 'Handoff no longer pending');
    const source = organizationById(database.orgs, handoff.fromOrganizationId);
    if (!source || !relation(source, organization)) {
      throw refuse(403, 'Link revoked, handoff no longer authorized');
    }
    const state = decision === 'accept' ? 'accepted' : 'rejected';
    changes = { state, approvedAt: at, approvedByUserId: callerId };
  }
  database.hierarchyHandoffs = changeRow(database.hierarchyHandoffs, handoff, changes);
  return {
    handoff: sanitizeHandoff({ ...handoff, ...changes }),
    noWorkerGrantsTransferred: true,
    noEncryptionKeysTransferred: true,
  };
}
