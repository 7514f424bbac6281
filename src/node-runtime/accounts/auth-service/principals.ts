// Who somebody is in an organization, as the account service answers it at the moment of asking.
// A principal holds for the one call it was made for and is never kept.

import type { IncomingHttpHeaders } from 'node:http';
import type { Role } from '../../../public/common/roles.js';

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
