// What the parts of the workspace page share: the member's copy of an organization, the signed-in
// account, and the page-wide functions that `app` hands to every part.

import type { EntityType, WorkspaceOperation } from '../log/core.js';

export type Role = 'owner' | 'admin' | 'editor' | 'viewer';

/** The signed-in person as the node shows them. */
export interface UserView {
  readonly id: string;
  readonly email: string;
  readonly displayName: string;
  readonly preferredName: string;
  readonly mustChangePassword: boolean;
}

/** One membership of the signed-in person, with the organization's key. */
export interface OrganizationView {
  readonly id: string;
  readonly name: string;
  readonly kind: string;
  readonly role: Role;
  readonly parentOrganizationId: string | null;
  readonly veskManagerInstanceId: string;
  readonly positionTitle: string;
  readonly keyEpoch: number;
  readonly secret: string;
}

export type HttpMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** The account as page modules see it: always current, and the way to call the node. */
export interface AccountApi {
  readonly user: UserView | null;
  readonly organizations: readonly OrganizationView[];
  readonly token: string;
  /** One JSON call with the member's session; fails with the node's own text. */
  request(path: string, method?: HttpMethod, body?: unknown): Promise<unknown>;
  invite(organizationId: string): Promise<unknown>;
  openOrg(mode?: 'join' | 'create'): void;
  switchOrg(): Promise<void>;
  openProfile(): void;
  managePeople(): Promise<void>;
  uploadOrganizationLogo(): void;
  /** Reads the memberships again after the node refused one; never fails. */
  checkMemberships(): Promise<void>;
}

/** Edits that were made under an earlier organization key and wait for their member's review. */
export interface KeyEpochQuarantine {
  readonly organizationId: string;
  readonly userId: string;
  readonly oldKeyEpoch: number;
  readonly edits: readonly WorkspaceOperation[];
  readonly createdAt: string;
  readonly requiresHumanReview: true;
}

/** This device's copy of one organization. */
export interface LocalWorkspace {
  readonly id: string;
  secret: string;
  name: string;
  kind: string;
  /** The merged log. A change replaces the list; the operations in it never change. */
  ops: readonly WorkspaceOperation[];
  /** The operations that the relay is known to hold. */
  sent: Set<string>;
  /** How many of the room's envelopes this device has pulled. */
  cursor: number;
  /** The IV of the last of them: every sealing has its own, so it tells whether that one is there. */
  lastIv?: string | undefined;
  readonly created: number;
  keyEpoch?: number;
  /** When a restored node last brought back an earlier key, in milliseconds since 1970. */
  keyRestored?: number | undefined;
  keyEpochQuarantine?: KeyEpochQuarantine | null;
  /** What is held for other members who use this device. */
  setAsideEdits?: readonly KeyEpochQuarantine[];
  /** Held edits that their member has reviewed, so that no other window brings them back. */
  reviewedEdits?: readonly string[];
}

/** One change to a record: fields to set, or its deletion. */
export interface Change {
  readonly entityType: EntityType;
  readonly entityId: string;
  readonly patch?: Readonly<Record<string, unknown>>;
  readonly deleted?: boolean;
}

/** The page-wide functions. */
export interface Page {
  /** Who this device is in every operation that it makes. */
  readonly actor: string;
  /** The account, or null until it has been set up. */
  account(): AccountApi | null;
  /** The active workspace, and only while the signed-in account belongs to it. */
  workspace(): LocalWorkspace | null;
  /** The account's role in the active workspace, or "". */
  role(): Role | '';
  /** Appends one operation to the log of a workspace, by default the active one, and stores it. */
  append(change: Change, workspace?: LocalWorkspace): void;
  persist(): void;
  /** Draws the current page after something that the member did. */
  render(): void;
  /** Draws what arrived by itself; it waits while the member is typing in a field of the page. */
  refresh(): void;
  setPage(key: string): void;
  /** Shows a short message for a moment. */
  toast(message: string): void;
  /** Starts a synchronization; it never fails to its caller. */
  syncNow(): Promise<void>;
}
