// The account service: every user, session, organization and membership of the node, and the answer
// to who somebody is at the moment another service acts for them.

import { randomToken as makeRandomToken } from '../common/digests.js';
import type { Environment } from '../common/settings.js';
import { createAuthorization } from './auth-service/authorization.js';
import { openAccountStore } from './auth-service/database.js';
import type {
  CallerRequest,
  DocumentServicePrincipal,
  ManagerPrincipal,
  RoleHandoffProof,
  VaultPrincipal,
  WorkspacePrincipal,
} from './auth-service/principals.js';
import type { DocumentServiceScope } from './auth-service/records.js';
import { type AccountRequest, createAccountRoutes } from './auth-service/routes.js';

export interface AuthService {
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
  authorizeAIManager(request: CallerRequest, organizationId: string): Promise<ManagerPrincipal>;
  authorizePrivateVault(request: CallerRequest, organizationId: string): Promise<VaultPrincipal>;
  /** The raw organization key for a member who may write. Never part of any answer. */
  currentWorkspaceEncryptionSecret(organizationId: string, userId: string): Promise<Buffer>;
  /** The raw organization key for any member. Never part of any answer. */
  currentProviderEncryptionSecret(organizationId: string, userId: string): Promise<Buffer>;
  /** An owner or admin whose id was stored with background work, as they are now. */
  currentAIPrincipal(organizationId: string, userId: string): Promise<ManagerPrincipal>;
  /** Serves one account route: completes with the answer's body, or refuses. */
  handle(request: AccountRequest, url: URL, body?: unknown): Promise<unknown>;
}

export interface AuthServiceOptions {
  readonly now?: () => number;
  /** Makes session tokens, invitation codes and organization keys. */
  readonly randomToken?: () => string;
  readonly environment?: Environment;
}

export function createAuthService(
  root: string,
  {
    now = Date.now,
    randomToken = makeRandomToken,
    environment = process.env,
  }: AuthServiceOptions = {},
): AuthService {
  const accounts = openAccountStore(root);
  const sources = { now, randomToken };
  return {
    ...createAuthorization(accounts, sources, environment),
    handle: createAccountRoutes(root, accounts, sources),
  };
}
