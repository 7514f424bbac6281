// The list of the active organization's documents, as the node's store last gave it.

import { fieldsOf, listOf } from '../../common/fields.js';
import { messageOf } from '../../common/text.js';
import { bearer, readReply, send } from '../../ui/node-calls.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';
import { ControlledDocumentEntry } from '../document-entry.js';
import { createReviewers } from './approvals.js';
import type { DocumentControlOptions } from './options.js';

const UNAVAILABLE = 'Document list unavailable';

/** The organization and the member for whom an action began. */
export interface Session {
  readonly workspace: LocalWorkspace;
  /** Whether both are still the page's. */
  isCurrent(): boolean;
  /** A request to the organization's documents, or with an id to one of them. */
  request(
    documentId: string,
    init?: Omit<RequestInit, 'headers'> & { readonly headers?: Record<string, string> },
  ): Promise<Response>;
}

export type Register = ReturnType<typeof createRegister>;

/** The entry with which the store answers a change. */
export async function readEntry(
  response: Response,
  refusal: string,
): Promise<ControlledDocumentEntry> {
  const { document } = fieldsOf(await readReply(response, refusal));
  if (!ControlledDocumentEntry(document)) throw new Error(refusal);
  return document;
}

export function createRegister(options: DocumentControlOptions) {
  const { workspace, account, notify, onUpdated } = options;
  const reviewers = createReviewers(options);
  let documents: readonly ControlledDocumentEntry[] = [];
  let failure = '';
  let requests = 0;
  let changes = 0;

  function session(): Session | null {
    const active = workspace();
    if (!active || !account().token) return null;
    return {
      workspace: active,
      isCurrent: rememberMember({ workspace, account }),
      request: (documentId, init = {}) =>
        send(`/api/organizations/${active.id}/documents${documentId && `/${documentId}`}`, {
          ...init,
          headers: { ...bearer(account().token), ...init.headers },
        }),
    };
  }

  async function readList(asking: Session): Promise<void> {
    const { workspace, request, isCurrent } = asking;
    const changesBefore = changes;
    const response = await request('');
    if (!response.ok) throw new Error(UNAVAILABLE);
    const reply = fieldsOf(await readReply(response, UNAVAILABLE));
    if (!isCurrent()) return;
    // The list may be older than an upload or review that was answered meanwhile, and would hide it.
    if (changes !== changesBefore) return refresh();
    documents = listOf(reply.documents).filter(ControlledDocumentEntry);
    failure = '';
    void reviewers.learn(workspace.id, isCurrent, documents);
  }

  async function refresh(): Promise<void> {
    const asking = session();
    if (!asking) {
      documents = [];
      return;
    }
    requests += 1;
    const reading = readList(asking).catch((error: unknown) => {
      if (!asking.isCurrent()) return;
      failure = messageOf(error);
      notify(failure, 'failure');
    });
    onUpdated();
    await reading;
    requests -= 1;
    onUpdated();
  }

  function change(changed: readonly ControlledDocumentEntry[]): void {
    documents = changed;
    changes += 1;
    onUpdated();
  }

  const find = (documentId: string) => documents.find(({ id }) => id === documentId);

  return {
    session,
    refresh,
    find,
    state: () => ({ documents, failure, isLoading: requests > 0, reviewerOf: reviewers.nameOf }),
    /** Adds an entry, or replaces the one with its id: a refresh may have brought it already. */
    put: (entry: ControlledDocumentEntry): void =>
      change(
        find(entry.id)
          ? documents.map((other) => (other.id === entry.id ? entry : other))
          : [...documents, entry],
      ),
    drop: (documentId: string): void => change(documents.filter(({ id }) => id !== documentId)),
    reset(): void {
      documents = [];
      failure = '';
      reviewers.reset();
      // Waits until the other modules have been reset too, because the refresh draws the page.
      queueMicrotask(() => void refresh());
    },
  };
}
