// The account database, field by field. Records are never changed in place: a change puts a new
// record into a new list, so whoever still holds the old database keeps seeing it whole.

import type { Role } from '../../../public/common/roles.js';

const ORGANIZATION_KINDS = [
  'family',
  'group',
  'nonprofit',
  'business',
  'corporation',
  'organization',
] as const;
export type OrganizationKind = (typeof ORGANIZATION_KINDS)[number];

export const isOrganizationKind = (value: unknown): value is OrganizationKind =>
  (ORGANIZATION_KINDS as readonly unknown[]).includes(value);

export interface UserRecord {
  readonly id: string;
  readonly email: string;
  readonly displayName: string;
  readonly preferredName?: string;
  readonly salt: string;
  readonly passwordHash: string;
  readonly created: number;
  readonly mustChangePassword?: boolean;
  readonly passwordUpdated?: number;
}

export interface SessionRecord {
  readonly hash: string;
  readonly userId: string;
  readonly expires: number;
}

export interface MembershipEntry {
  readonly userId: string;
  readonly role: Role;
  readonly joined: number;
  readonly positionTitle?: string;
}

export interface OrganizationRecord {
  readonly id: string;
  readonly name: string;
  readonly kind: OrganizationKind;
  /** The organization key. Members receive it, and nobody else. */
  readonly secret: string;
  readonly keyEpoch?: number;
  readonly parentOrganizationId?: string | null;
  readonly veskManagerInstanceId?: string;
  readonly createdByUserId: string;
  readonly members: readonly MembershipEntry[];
  readonly created: number;
  readonly hierarchyUpdatedAt?: string;
  readonly lastKeyRotationAt?: string;
  readonly revokedMemberCount?: number;
}

export interface InvitationRecord {
  readonly hash: string;
  readonly orgId: string;
  readonly createdBy: string;
  readonly role: 'editor' | 'viewer';
  readonly expires: number;
  readonly used: boolean;
  readonly emailHash?: string;
  readonly kind?: 'email-bound';
  readonly createdAt?: number;
}

export type DocumentServiceScope = 'document.draft' | 'document.verify';

export interface DocumentServiceSession {
  readonly hash: string;
  readonly organizationId: string;
  readonly actorUserId: string;
  readonly employeeId: string;
  readonly scope: DocumentServiceScope;
  readonly expires: number;
}

export interface LinkRequest {
  readonly id: string;
  readonly childOrganizationId: string;
  readonly parentOrganizationId: string;
  readonly state: 'pending' | 'accepted' | 'rejected' | 'cancelled';
  readonly requestedByUserId: string;
  readonly createdAt: string;
  readonly resolvedAt: string | null;
  readonly resolvedByUserId?: string;
}

export type HandoffKind =
  'management-report' | 'delegation-request' | 'shared-service' | 'role-transfer';

export interface ManagerHandoff {
  readonly id: string;
  readonly fromOrganizationId: string;
  readonly toOrganizationId: string;
  readonly kind: HandoffKind;
  readonly title: string;
  readonly summary: string;
  readonly sourceReceiptSha256: string | null;
  readonly sourceEmployeeId: string | null;
  readonly state: 'pending' | 'accepted' | 'rejected' | 'revoked';
  readonly initiatedByUserId: string;
  readonly createdAt: string;
  readonly approvedAt: string | null;
  readonly revokedAt: string | null;
  readonly approvedByUserId?: string;
  readonly integritySha256: string;
}

/**
 * The whole database. Its lists can be exchanged but not changed, so a shallow copy is a private
 * one: what a transaction puts into its copy is seen by nobody until it is saved.
 */
export interface AccountDatabase {
  users: readonly UserRecord[];
  sessions: readonly SessionRecord[];
  orgs: readonly OrganizationRecord[];
  invites: readonly InvitationRecord[];
  documentServiceSessions?: readonly DocumentServiceSession[];
  hierarchyRequests?: readonly LinkRequest[];
  hierarchyHandoffs?: readonly ManagerHandoff[];
}
