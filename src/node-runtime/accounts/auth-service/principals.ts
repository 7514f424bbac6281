// Who somebody is in an organization, as the account service answers it at the moment of asking.
// A principal holds for the one call it was made for and is never kept.

import type { IncomingHttpHeaders } from 'node:http';
import type { Role } from '../../../public/common/roles.js';
import type { DocumentServiceScope } from './records.js';

/** All that the account service looks at to know who calls. */
export interface CallerRequest {
  readonly headers: IncomingHttpHeaders;
  /** Destroyed once the caller has left. Only a request over HTTP has one. */
  readonly socket?: { readonly destroyed: boolean; readonly remoteAddress?: string | undefined };
}

export interface WorkspacePrincipal {
  readonly userId: string;
  readonly organizationId: string;
  readonly organizationRole: Role;
}

export interface ManagerPrincipal extends WorkspacePrincipal {
  readonly displayName: string;
  readonly preferredName: string;
  readonly organizationName: string;
  readonly positionTitle: string;
}

export interface VaultPrincipal extends WorkspacePrincipal {
  /** The user ids of all members, in the order in which they joined. */
  readonly activeMemberIds: readonly string[];
}

/** An AI employee's access to its organization's documents, on behalf of an owner or admin. */
export interface DocumentServicePrincipal {
  readonly organizationId: string;
  readonly actorUserId: string;
  readonly employeeId: string;
  readonly documentServiceScope: DocumentServiceScope;
}

/** Proof that both owners agreed to a role's move and that their organizations are still linked. */
export interface RoleHandoffProof {
  readonly handoffId: string;
  readonly fromOrganizationId: string;
  readonly toOrganizationId: string;
  readonly sourceEmployeeId: string;
  readonly sourceReceiptSha256: string | null;
}

/** What other services ask before they act for somebody. */
export interface Authorization {
  /** Whose session a request has, whatever they may do; empty without one. */
  signedInUserId(request: CallerRequest): Promise<string>;
  verifyApprovedRoleHandoff(query: {
    readonly organizationId: string;
    readonly requesterUserId: string;
    readonly handoffId: string;
  }): Promise<RoleHandoffProof>;
  /** A bearer token with which one AI employee can reach its organization's documents for 120 s. */
  issueDocumentServiceToken(order: {
    readonly organizationId: string;
    readonly actorUserId: string;
    readonly employeeId: string;
    readonly scope: DocumentServiceScope;
  }): Promise<string>;
  /** Null for a signed-in member; a principal for the holder of a document-service token. */
  authorizeDocumentService(
    request: CallerRequest,
    organizationId: string,
    writing?: boolean,
  ): Promise<DocumentServicePrincipal | null>;
  /** Null only for the unregistered organizations of a node in legacy test mode. */
  authorizeWorkspace(
    request: CallerRequest,
    organizationId: string,
    writing?: boolean,
  ): Promise<WorkspacePrincipal | null>;
  /** The user ids of the organization's present owners and admins. */
  managerIds(organizationId: string): Promise<readonly string[]>;
  authorizeAIManager(request: CallerRequest, organizationId: string): Promise<ManagerPrincipal>;
  authorizePrivateVault(request: CallerRequest, organizationId: string): Promise<VaultPrincipal>;
  /** The same for somebody in a meeting, which a session that runs out meanwhile doesn't end. */
  authorizeMeeting(request: CallerRequest, organizationId: string): Promise<VaultPrincipal>;
  /** The raw organization key for a member who may write. Never part of any answer. */
  currentWorkspaceEncryptionSecret(organizationId: string, userId: string): Promise<Buffer>;
  /** The raw organization key for any member. Never part of any answer. */
  currentProviderEncryptionSecret(organizationId: string, userId: string): Promise<Buffer>;
  /** An owner or admin whose id was stored with background work, as they are now. */
  currentAIPrincipal(organizationId: string, userId: string): Promise<ManagerPrincipal>;
}
