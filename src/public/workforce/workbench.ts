// What the workforce page and the live operations panel both work with: the page's callbacks, the
// roster, the test for owner or admin, and a dialog frame.

import {
  type FeatureOrganization,
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../common/feature-organizations.js';
import type { Role } from '../common/roles.js';
import { isOwnerOrAdmin } from '../common/roles.js';
import type { EntityType } from '../log/core.js';
import { createLongLists } from '../ui/long-list.js';
import { mayReachNode } from '../ui/node-calls.js';
import { isOccupied } from '../ui/occupied.js';
import { reveal, shownAs } from '../ui/reveal.js';
import { useStyles } from '../ui/styles.js';
import {
  createDialogFrame,
  type FrameCallbacks,
  type OpenDialog,
} from './workbench/dialog-frame.js';
import { workforceRecords } from './workbench/roster.js';

useStyles('./workbench.css', import.meta.url);

export interface WorkbenchCallbacks extends FrameCallbacks {
  readonly getRole: () => Role | '';
  readonly setPage: (key: string) => void;
  /** The node knows only what was pushed: wait for this before it is asked about a record. */
  readonly catchUp: () => Promise<boolean>;
  readonly maker?: FeatureOrganization;
}

/** Without a connection, nothing is synchronized or in a queue yet, as the notices of most dialogs say. */
const NOT_SHARED_YET = 'Saved on this device. Others get it once you are online.';

/** The value, or a failure with the notice for its absence. */
export function required<Value>(value: Value | false | null | undefined, notice: string): Value {
  if (!value) throw new Error(notice);
  return value;
}

export function createWorkbench<Callbacks extends WorkbenchCallbacks>(
  dialogId: string,
  callbacks: Callbacks,
) {
  const { workspace, getRole, notify, setPage, maker = MAKER_ORGANIZATION } = callbacks;
  const { shell, discard } = createDialogFrame(dialogId, callbacks);
  const lists = createLongLists();
  const canManage = (): boolean => isOwnerOrAdmin(getRole());
  /**
   * The result that has yet to be scrolled into view. It waits here while the workforce page is
   * being loaded.
   */
  let unseen: readonly string[] = [];

  function revealUnseen(): void {
    if (reveal(unseen)) unseen = [];
  }

  /**
   * Closes a dialog whose work is done, and shows the page with the result in view. An answer can take
   * minutes: whoever has left its dialog, and is busy with something else by then, only reads the notice.
   */
  function conclude(
    dialog: OpenDialog,
    notice?: string | false,
    result: readonly string[] = [],
  ): void {
    const isAwaited = dialog.isShown();
    dialog.close();
    if (notice) notify(notice);
    if (!dialog.isAtHome() || (!isAwaited && isOccupied())) return;
    setPage('workforce');
    unseen = result;
    revealUnseen();
  }

  return {
    ...callbacks,
    shell,
    conclude,
    longList: lists.draw,
    uncover: lists.uncover,
    afterDraw(): void {
      lists.afterDraw();
      revealUnseen();
    },
    canManage,
    requireManager(refusal: string): void {
      if (!canManage()) throw new Error(refusal);
    },
    isMaker: (): boolean => isFeatureOrganization(maker, workspace()),
    roster: () => workforceRecords(workspace()),
    id: (): string => crypto.randomUUID(),

    /**
     * Writes a dialog's record and closes the dialog. If the device has no room for the record, the
     * page reports that by itself, and the result is false, by which a form's draft is kept.
     */
    async save(
      dialog: OpenDialog,
      [type, id, patch]: readonly [EntityType, string, Readonly<Record<string, unknown>>],
      notice?: string,
      shownOtherwise?: string,
    ): Promise<boolean> {
      const isStored = await dialog.commit(type, id, patch);
      conclude(
        dialog,
        isStored && notice && (mayReachNode() ? notice : NOT_SHARED_YET),
        shownOtherwise ? [shownAs(id), shownOtherwise] : [shownAs(id)],
      );
      return isStored;
    },

    /**
     * A dialog stays open when the member changes to another organization, where it can't write
     * anything. A sign-out closes it.
     */
    reset(): void {
      unseen = [];
      lists.reset();
      if (!workspace()) discard();
    },
  };
}

export type Workbench<Callbacks extends WorkbenchCallbacks = WorkbenchCallbacks> = ReturnType<
  typeof createWorkbench<Callbacks>
>;
