// The node runs this module too.

// The names and the formats of answers that the bridge's page and its service on the node share.

import { type Infer, is } from '../common/shapes.js';
import type { Provider, ProviderId } from './provider-table.js';

export const LONGEST_PROMPT = 7500;
export const LONGEST_CREDENTIAL = 1000;

export const ConnectionScope = is.oneOf('personal', 'organization');
export type ConnectionScope = Infer<typeof ConnectionScope>;

export const Purpose = is.oneOf('general', 'document', 'task', 'training', 'research', 'review');
export type Purpose = Infer<typeof Purpose>;

export const ProposalKind = is.oneOf('document', 'task', 'training');
export type ProposalKind = Infer<typeof ProposalKind>;

/** Work that a model suggests. Nothing comes of it until a member saves it. */
export interface ProviderProposal {
  readonly kind: ProposalKind;
  readonly title: string;
  readonly content: string;
  readonly executionState: 'proposal-needs-human-approval';
}

export interface ListedConnection {
  readonly provider: ProviderId;
  readonly scope: ConnectionScope;
  readonly model: string;
  readonly addedAt: string;
  readonly enabledForMembers: boolean;
  readonly allowVeskDelegation: boolean;
  readonly requiresExternalApproval: boolean;
}

/** A stored connection whose record can't be read. It can be removed, or connected again. */
export type DamagedConnection = Pick<ListedConnection, 'provider' | 'scope'>;

export interface ConnectionsAnswer {
  readonly schema: 'wovent.universal-ai.connections.v1';
  readonly organizationId: string;
  readonly providers: readonly Provider[];
  readonly connected: readonly ListedConnection[];
  readonly identityMode: string;
  readonly externalPlanOAuthAvailable: false;
  readonly notice: string;
  readonly credentialsNeverReturned: true;
  /** The caller's own damaged connections. An owner also gets the organization's. */
  readonly damaged: readonly DamagedConnection[];
}

/**
 * This receipt isn't signed itself. The node keeps a signed ledger, whose entry contains the
 * `receiptId` and both digests.
 */
export interface BridgeWorkReceipt {
  readonly schema: 'wovent.ai-bridge.work-receipt.v1';
  readonly organizationId: string;
  readonly requestedBy: string;
  readonly scope: ConnectionScope;
  readonly provider: ProviderId;
  readonly model: string;
  readonly purpose: Purpose;
  readonly receiptId: string;
  readonly createdAt: string;
  readonly promptSha256: string;
  /** The digest of `text` followed by the JSON text of `proposals`. */
  readonly outputSha256: string;
  readonly text: string;
  /** Whether the provider's answer went on, or should have, behind the end of `text`. */
  readonly textIsCutOff: boolean;
  readonly proposals: readonly ProviderProposal[];
  readonly providerRequestId: string;
  readonly usage: unknown;
  readonly externalActionExecuted: false;
  readonly trainingQualified: false;
  readonly requiresHumanReview: true;
}
