import type { WorkspaceKey } from '../../log/crypto.js';
import type { AccountApi, Commit, LocalWorkspace, Say } from '../../ui/page.js';
import type { ControlledDocumentEntry } from '../document-entry.js';

/** What the page hands document control. */
export interface DocumentControlOptions {
  workspace(): LocalWorkspace | null;
  account(): AccountApi;
  /** The key that the active workspace has at the moment of the call. */
  getKey(): Promise<WorkspaceKey>;
  readonly notify: Say;
  readonly commit: Commit;
  setPage(key: string): void;
  /** Told of each stored upload, unless its organization has been left. */
  onDocumentActivity(entry: ControlledDocumentEntry): void;
  /** Told of each draft that was deleted, unless its organization has been left. */
  onDocumentRemoved(documentId: string): void;
  /** Draws the Documents page again if it is shown. */
  onUpdated(): void;
}
