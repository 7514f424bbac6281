import type { EntityType } from '../../log/core.js';
import type { AccountApi, Change, LocalWorkspace, Say } from '../../ui/page.js';
import type { ReplacedText } from '../../workspace/replaced-texts.js';

/** What the page hands the work tools. Neither kind of commit draws anything. */
export interface WorkToolsOptions {
  workspace(): LocalWorkspace | null;
  account(): AccountApi;
  /** Writes into `workspace`, by default the active one; otherwise like `Commit`. */
  commit(
    type: EntityType,
    id: string,
    patch: Readonly<Record<string, unknown>>,
    deleted?: boolean,
    workspace?: LocalWorkspace,
  ): Promise<boolean>;
  commitBatch(changes: readonly Change[]): Promise<boolean>;
  /** Keeps texts that the member has replaced without having seen them, until they decide on them. */
  keepReplaced(workspace: LocalWorkspace, texts: readonly ReplacedText[]): void;
  catchUp(): Promise<boolean>;
  readonly notify: Say;
  setPage(key: string): void;
  /** Draws the page again if it is one of the work tools'. */
  onUpdated(): void;
}
