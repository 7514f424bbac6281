// The list of the active organization's documents, as the node's store last gave it.

import { fieldsOf, listOf } from '../../common/fields.js';
import { messageOf } from '../../common/text.js';
import { itemsByType } from '../../log/core.js';
import { bearer, readReply, send } from '../../ui/node-calls.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';
import { ControlledDocumentEntry } from '../document-entry.js';
import { createReviewers } from './approvals.js';
import type { DocumentControlOptions } from './options.js';

const UNAVAILABLE = 'Document list unavailable';
/** How old the list on show may become. Others upload, approve and delete while a page stays open. */
const UP_TO_DATE_MS = 60_000;
/** What went wrong stands on the page, so it is tried again sooner. */
const TRY_AGAIN_MS = 10_000;
/** What the store answers when somebody else has just deleted the document, or changed its state. */
const OVERTAKEN: ReadonlySet<number> = new Set([404, 409]);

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

/** Every page notes its uploads in the organization's log, under their ids. */
const lastUpload = ({ ops }: LocalWorkspace): string => itemsByType(ops, 'file')[0]?.id ?? '';

export function createRegister(options: DocumentControlOptions) {
  const { workspace, account, notify, onUpdated } = options;
  const reviewers = createReviewers(options);
  let documents: readonly ControlledDocumentEntry[] = [];
  let failure = '';
  let requests = 0;
  let changes = 0;
  /** Requests for the list are numbered, since the answer to an earlier one may come last. */
  let asked = 0;
  let answered = 0;
  /** The last request for the list, with the key and the last upload that the organization had then. */
  let last: {
    readonly at: number;
    readonly secret: string;
    readonly upload: string;
    readonly reading: Promise<void>;
  } | null = null;

  function session(): Session | null {
    const active = workspace();
    if (!active || !account().token) return null;
    const opened: Session = {
      workspace: active,
      isCurrent: rememberMember({ workspace, account }),
      async request(documentId, init = {}) {
        const path = `/api/organizations/${active.id}/documents${documentId && `/${documentId}`}`;
        const response = await send(path, {
          ...init,
          headers: { ...bearer(account().token), ...init.headers },
        });
        if (documentId !== '' && OVERTAKEN.has(response.status)) void readAgain(opened);
        return response;
      },
    };
    return opened;
  }

  async function readList(asking: Session, number: number): Promise<void> {
    const { workspace, request, isCurrent } = asking;
    const changesBefore = changes;
    const response = await request('');
    if (!response.ok) throw new Error(UNAVAILABLE);
    const reply = fieldsOf(await readReply(response, UNAVAILABLE));
    if (!isCurrent() || number < answered) return;
    // The list may be older than an upload or review that was answered meanwhile, and would hide it.
    if (changes !== changesBefore) return refresh();
    answered = number;
    documents = listOf(reply.documents).filter(ControlledDocumentEntry);
    failure = '';
    void reviewers.learn(workspace.id, isCurrent, documents);
  }

  function ask(asking: Session, sayFailure: (text: string) => void): Promise<void> {
    asked += 1;
    const number = asked;
    const reading = readList(asking, number).catch((error: unknown) => {
      if (!asking.isCurrent() || number < answered) return;
      failure = messageOf(error);
      sayFailure(failure);
    });
    const { workspace } = asking;
    last = { at: Date.now(), secret: workspace.secret, upload: lastUpload(workspace), reading };
    return reading;
  }

  async function readAgain(asking: Session): Promise<void> {
    await ask(asking, () => {});
    onUpdated();
  }

  async function refresh(): Promise<void> {
    const asking = session();
    if (!asking) {
      documents = [];
      return;
    }
    requests += 1;
    const reading = ask(asking, (text) => notify(text, 'failure'));
    onUpdated();
    await reading;
    requests -= 1;
    onUpdated();
  }

  /**
   * Reads the list again if it may be out of date: at once when somebody else has uploaded a file or a new
   * key has sealed all of them anew, and else after a while. A page that has slept would otherwise offer a
   * superseded revision as the approved one.
   */
  async function catchUp(): Promise<void> {
    const asking = session();
    if (!asking || !last) return;
    // The device's clock may have been set back.
    const isRecent =
      Math.abs(Date.now() - last.at) < (failure === '' ? UP_TO_DATE_MS : TRY_AGAIN_MS);
    const upload = lastUpload(asking.workspace);
    const isKnown = upload === last.upload || find(upload) !== undefined;
    if (isRecent && isKnown && last.secret === asking.workspace.secret) return last.reading;
    await readAgain(asking);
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
    readAgain,
    catchUp,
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
      last = null;
      reviewers.reset();
      // Waits until the other modules have been reset too, because the refresh draws the page.
      queueMicrotask(() => void refresh());
    },
  };
}
