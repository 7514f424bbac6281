// What the page holds for one organization, and what its actions work with. Only the request that is being
// written is also kept as a draft; all else is in memory alone.

import type { Role } from '../../common/roles.js';
import type { DocumentControl } from '../../documents/document-control.js';
import { type DraftKeeper, openDraft, placeOfDialog } from '../../ui/drafts.js';
import type { AccountApi, Commit, HttpMethod, LocalWorkspace, Say } from '../../ui/page.js';
import type { BridgeWorkReceipt, ConnectionsAnswer, ListedConnection } from '../bridge-answers.js';
import { type Entries, newEntries, setField } from './entries.js';

export interface BridgePageOptions {
  workspace(): LocalWorkspace | null;
  account(): AccountApi;
  readonly commit: Commit;
  readonly documentControl: Pick<DocumentControl, 'saveRecord'>;
  readonly notify: Say;
  /** Draws the page again if it is shown. */
  onUpdated(): void;
}

/** What the page reads of the answer of several providers whom VESK has asked. */
export interface Coordination {
  readonly organizationId: string;
  readonly requestedBy: string;
  readonly coordinationId: string;
  readonly voiceText: string;
  readonly providers: readonly {
    readonly provider: string;
    readonly label: string;
    readonly model: string;
    readonly purpose: string;
    readonly text: string;
    readonly textIsCutOff: boolean;
    readonly receiptId: string;
  }[];
  readonly failures: readonly {
    readonly provider: string;
    readonly label: string;
    readonly error: string;
  }[];
  readonly corraDraftRequested: boolean;
  readonly documentDraft: string | null;
}

/** VESK's spoken briefing. `isHeard` is false while it is being prepared, which takes a while. */
export interface Speech {
  isHeard: boolean;
}

/**
 * Replaced by a new object when the organization or the member changes, so that a late answer
 * changes only the old one.
 */
export interface PageState {
  /** Marks the elements that were drawn from this state. */
  readonly key: string;
  readonly organizationId: string;
  readonly entries: Entries;
  /** Keeps the request until a provider has answered it. */
  readonly request: DraftKeeper | undefined;
  /** The keys of the connections that are ticked for a coordination. */
  readonly ticked: Set<string>;
  status: ConnectionsAnswer | null;
  /** Counts the listings asked for; only the latest one's answer is taken. */
  listings: number;
  listingFailed: boolean;
  receipt: BridgeWorkReceipt | null;
  coordination: Coordination | null;
  speech: Speech | null;
  /** The provider that the member's own request last went to. */
  asked: string;
  error: string;
  /** The error of the last action stays in view while the page scrolls, until the next one. */
  isErrorPinned: boolean;
  busy: boolean;
}

export function newState(organizationId: string): PageState {
  const place = placeOfDialog('bridge', 'Universal AI Bridge');
  const request = place?.organizationId === organizationId ? openDraft(place) : undefined;
  const bridgePrompt = request?.found?.typed.bridgePrompt ?? '';
  return { ...emptyState(organizationId), entries: { ...newEntries(), bridgePrompt }, request };
}

const emptyState = (organizationId: string): Omit<PageState, 'entries' | 'request'> => ({
  key: crypto.randomUUID(),
  organizationId,
  ticked: new Set(),
  status: null,
  listings: 0,
  listingFailed: false,
  receipt: null,
  coordination: null,
  speech: null,
  asked: '',
  error: '',
  isErrorPinned: false,
  busy: false,
});

/** One action, with the member and the organization for which it began. */
export interface Acting extends Omit<BridgePageOptions, 'workspace' | 'account'> {
  readonly state: PageState;
  readonly workspace: LocalWorkspace;
  readonly user: NonNullable<AccountApi['user']>;
  readonly role: Role;
  readonly token: string;
  /** Whether both are still the active ones; to be asked after every wait. */
  isCurrent(): boolean;
  /** Calls one of the organization's bridge routes. */
  call(route: string, method?: HttpMethod, body?: object): Promise<unknown>;
}

export const routeOf = (organizationId: string, route: string): string =>
  `/api/ai-bridge/orgs/${organizationId}/${route}`;

export const keyOf = ({ scope, provider }: Pick<ListedConnection, 'scope' | 'provider'>): string =>
  `${scope}|${provider}`;

export function splitKey(key: string): { readonly scope: string; readonly provider: string } {
  const [scope = '', provider = ''] = key.split('|');
  return { scope, provider };
}

/** Keeps the buttons that call a provider disabled while one of them is at work. */
export async function whileBusy({ state, onUpdated }: Acting, work: () => Promise<void>) {
  state.busy = true;
  onUpdated();
  try {
    await work();
    state.request?.drop();
    // The member has agreed to send this request, and not the next one.
    setField(state.entries, 'bridgeTransfer', false);
    state.error = '';
  } finally {
    state.busy = false;
    onUpdated();
  }
}

/** The combined draft of a coordination, if one was asked for. */
export const combinedDraftOf = (coordination: Coordination | null): string =>
  (coordination?.corraDraftRequested && coordination.documentDraft) || '';
