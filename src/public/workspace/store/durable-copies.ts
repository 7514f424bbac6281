// What the store keeps in the browser's database, because local storage can't:
//
//   edits      each edit of a member, from when it is made until the relay holds it or it has been
//              reviewed. Being in local storage is not enough: a killed browser loses its last writes.
//   snapshots  the whole record of a workspace, once the logs have outgrown local storage. It may lag a
//              little behind; a pull and the `edits` supply the rest.

import { is } from '../../common/shapes.js';
import { parseJson } from '../../common/text.js';
import { validOperation, type WorkspaceOperation } from '../../log/core.js';
import { FIRST_EPOCH, heldForAnybody, holdEdits } from '../held-edits.js';
import {
  markReviewed,
  mergeTrusted,
  noteMakers,
  showHeldEditsTo,
  type WorkspaceState,
} from '../state.js';
import type { DeviceDatabase } from './database.js';
import { heldOrReviewed, joinWorkspace } from './join.js';
import { readWorkspace, workspaceText } from './text.js';

/** A snapshot is written anew when it is so many envelopes behind: less than one pull brings. */
export const SNAPSHOT_LAG = 100;

const KeptEdit = is.object({
  id: is.text(),
  keyEpoch: is.integer(),
  /** The member whose edits these are to review, should the key change. */
  userId: is.text(),
  /** Who made it, if that was another; '' where nobody knows. */
  madeBy: is.optional(is.text()),
  operation: (value): value is WorkspaceOperation => validOperation(value),
});

interface DurableCopies {
  /** Completes when the database has been read or has turned out to be unusable. */
  readonly loaded: Promise<void>;
  /**
   * Brings what earlier pages kept into a workspace, which must have the node's current key. Does
   * nothing before `loaded`, or a second time.
   */
  recover(workspace: WorkspaceState, userId: string): void;
  /** Completes when the edits are on the disk; rejects when they can't be kept. */
  keepEdits(
    workspace: WorkspaceState,
    edits: readonly WorkspaceOperation[],
    userId: string,
  ): Promise<void>;
  /** Deletes the edits that are no longer needed, and renews the snapshots that lag. Never rejects. */
  update(options: { readonly hasOutgrownStorage: boolean }): Promise<unknown>;
}

function joinSnapshot(workspace: WorkspaceState, snapshot: WorkspaceState, userId: string): void {
  if (snapshot.secret === workspace.secret) {
    joinWorkspace(workspace, snapshot, userId);
    return;
  }
  // After an ordinary key change the room has all that the snapshot had. But an epoch that has not
  // gone up means a node restored from a backup: the snapshot may be the last copy of what it lost.
  const { keyEpoch: oldKeyEpoch = FIRST_EPOCH } = snapshot;
  const wasRestored = oldKeyEpoch >= (workspace.keyEpoch ?? FIRST_EPOCH);
  const owner = { organizationId: workspace.id, userId, oldKeyEpoch };
  markReviewed(workspace, snapshot.reviewedEdits ?? []);
  showHeldEditsTo(userId, workspace, [
    ...heldForAnybody(snapshot),
    wasRestored ? holdEdits(snapshot.ops, owner) : null,
  ]);
}

export function createDurableCopies(database: DeviceDatabase): DurableCopies {
  let found: { edits: unknown[]; snapshots: Map<string, string> } | null = null;
  /** Only these get snapshots: any other record may be a mere stub of the snapshot that exists. */
  const recovered = new Set<WorkspaceState>();
  /** Where each workspace stood when its snapshot was taken; null for one under another key. */
  const snapshotAt = new Map<WorkspaceState, Pick<WorkspaceState, 'cursor' | 'restarts'> | null>();
  /** The edits in the database, by `opId`. */
  const kept = new Map<string, WorkspaceState>();

  async function load(): Promise<void> {
    const read = (table: 'edits' | 'snapshots') =>
      database.readAll(table).catch(() => new Map<string, string>());
    const [edits, snapshots] = await Promise.all([read('edits'), read('snapshots')]);
    found = { edits: [...edits.values()].map(parseJson), snapshots };
  }

  function recoverSnapshot(workspace: WorkspaceState, text: string, userId: string): void {
    const snapshot = readWorkspace(parseJson(text));
    if (snapshot) joinSnapshot(workspace, snapshot, userId);
    const { secret, restarts } = workspace;
    snapshotAt.set(
      workspace,
      snapshot?.secret === secret ? { cursor: snapshot.cursor, restarts } : null,
    );
  }

  function recoverEdits(workspace: WorkspaceState, entries: unknown[], userId: string): void {
    const edits = entries.filter(KeptEdit).filter(({ id }) => id === workspace.id);
    for (const { operation } of edits) kept.set(operation.opId, workspace);
    const known = new Set(heldOrReviewed(workspace));
    const open = edits
      .filter(({ operation }) => !known.has(operation.opId))
      .sort((a, b) => a.operation.clock - b.operation.clock);
    const underThisKey = open.filter(({ keyEpoch }) => keyEpoch === workspace.keyEpoch);
    const underAnother = open.filter(({ keyEpoch }) => keyEpoch !== workspace.keyEpoch);
    mergeTrusted(
      workspace,
      underThisKey.map(({ operation }) => operation),
    );
    noteMakers(
      workspace,
      open.map(({ operation }) => operation),
      (_, index) => open[index]?.madeBy ?? open[index]?.userId,
    );
    const organizationId = workspace.id;
    const held = underAnother.map(({ operation, userId, keyEpoch }) =>
      holdEdits([operation], { organizationId, userId, oldKeyEpoch: keyEpoch }),
    );
    showHeldEditsTo(userId, workspace, held);
  }

  async function removeSettledEdits(): Promise<void> {
    const settled = [...kept]
      .filter(([opId, { sent, reviewedEdits }]) => sent.has(opId) || reviewedEdits?.includes(opId))
      .map(([opId]) => opId);
    for (const opId of settled) kept.delete(opId);
    if (settled.length > 0) await database.remove('edits', settled);
  }

  async function renewSnapshot(workspace: WorkspaceState, isNeeded: boolean): Promise<void> {
    const { id, cursor, restarts } = workspace;
    const last = snapshotAt.get(workspace);
    // One that exists is kept current in any case: every load joins it, stale cursor and all.
    if (last === undefined && !isNeeded) return;
    if (last?.restarts === restarts && cursor - last.cursor < SNAPSHOT_LAG) return;
    snapshotAt.set(workspace, { cursor, restarts });
    await database.put('snapshots', [[id, workspaceText(workspace)]]);
  }

  return {
    loaded: load(),

    recover(workspace, userId) {
      if (!found || recovered.has(workspace)) return;
      recovered.add(workspace);
      const snapshot = found.snapshots.get(workspace.id);
      found.snapshots.delete(workspace.id);
      if (snapshot !== undefined) recoverSnapshot(workspace, snapshot, userId);
      recoverEdits(workspace, found.edits, userId);
    },

    keepEdits(workspace, edits, userId) {
      const { id, keyEpoch = FIRST_EPOCH } = workspace;
      for (const { opId } of edits) kept.set(opId, workspace);
      return database.put(
        'edits',
        edits.map((operation) => {
          const maker = workspace.makers.get(operation.opId) ?? '';
          const madeBy = maker === userId ? undefined : maker;
          return [operation.opId, JSON.stringify({ id, keyEpoch, userId, madeBy, operation })];
        }),
      );
    },

    // A failure costs only time: an edit is pushed once more, or a log is downloaded again.
    update: ({ hasOutgrownStorage }) =>
      Promise.allSettled([
        ...[...recovered].map((workspace) => renewSnapshot(workspace, hasOutgrownStorage)),
        removeSettledEdits(),
      ]),
  };
}
