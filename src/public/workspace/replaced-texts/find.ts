// Finds texts that were replaced by somebody who had not seen them.

import {
  getRecord,
  historyOf,
  mergeOperationLogs,
  recordsOf,
  type WorkspaceOperation,
} from '../../log/core.js';
import type { Change, LocalWorkspace } from '../../ui/page.js';
import { needsAuthor } from '../authors.js';
import { isAfterIn } from '../edit-review.js';
import { epochOf } from '../held-edits.js';
import { deletesSheetOf, type WorkspaceState } from '../state.js';
import { linesOf, type ReplacedText, without } from './text.js';

type Operations = readonly WorkspaceOperation[];

/** The fields in which members write, besides those of a form, whose names begin with "f_". */
const WRITTEN = new Set('title body owner date time quantity unit estimatedCost value'.split(' '));
const isWritten = (field: string): boolean => WRITTEN.has(field) || field.startsWith('f_');

/** No form has so many fields. Each is compared and listed, and an editor could write any number. */
const MOST_FIELDS = 200;

const linesEverIn = (edits: Operations, field: string): string[] =>
  edits.flatMap(({ patch }) => linesOf(patch?.[field]));

/**
 * The lines that the device which wrote last in a field has ever written there. What only others have written
 * it may never have seen.
 */
function linesOfLast(edits: Operations, field: string): string[] {
  const last = edits.findLast(({ patch = {} }) => Object.hasOwn(patch, field));
  return linesEverIn(
    edits.filter(({ actor }) => actor === last?.actor),
    field,
  );
}

/**
 * The last value of each field, and whose it is. What its own writer has deleted again is no loss. But when
 * somebody writes into a deleted record, all of it is there again.
 */
function writtenIn(edits: Operations): ReadonlyMap<string, { value: unknown; opId: string }> {
  const written = new Map<string, { value: unknown; opId: string }>();
  if (edits.at(-1)?.deleted) return written;
  for (const { opId, patch = {} } of edits) {
    for (const [field, value] of Object.entries(patch)) {
      const hasRoom = written.size < MOST_FIELDS || WRITTEN.has(field) || written.has(field);
      if (isWritten(field) && hasRoom) written.set(field, { value, opId });
    }
  }
  return written;
}

/**
 * What was written into the same records on this device and elsewhere, by devices that had not seen each
 * other's text. Call it before `delivered`, the next edits of the room, are taken in. A text that the
 * room got after this device's is left to the device that wrote it.
 *
 * @param ahead the edit that was fetched before its turn
 */
export function findConcurrentTexts(
  workspace: Pick<WorkspaceState, 'ops' | 'makers'>,
  delivered: Operations,
  {
    userId,
    writerOf,
    ahead,
  }: {
    readonly userId: string;
    readonly writerOf: (opId: string) => string;
    readonly ahead?: string | undefined;
  },
): ReplacedText[] {
  const own = new Set([...workspace.makers].flatMap(([id, maker]) => (maker === userId ? id : [])));
  if (own.size === 0) return [];
  const toCome = new Set(own);
  const findHistory = historyOf(workspace.ops);
  // Collected once, like `sheetWritten`: an editor can delete sheets thousands of times.
  const ownEdits = workspace.ops.filter(({ opId }) => own.has(opId));
  const ownDeletions = ownEdits.filter(({ deleted }) => deleted);
  /**
   * By record. A new list begins where an edit of this device stands between them in the room: whoever
   * wrote on after that saw it in place of their own text, and has not taken that back.
   */
  const unseen = new Map<string, WorkspaceOperation[][]>();
  const recordOf = ({ entityType, entityId }: WorkspaceOperation) => `${entityType}/${entityId}`;
  const isToCome = ({ opId }: WorkspaceOperation): boolean => toCome.has(opId);
  function note(edit: WorkspaceOperation): void {
    const lists = unseen.get(recordOf(edit)) ?? [[]];
    lists.at(-1)?.push(edit);
    unseen.set(recordOf(edit), lists);
  }
  /** Whoever deletes a sheet deletes its cells, also those that others have filled meanwhile. */
  const deletionsOf = (cell: WorkspaceOperation): Operations =>
    ownDeletions.filter((each) => deletesSheetOf(each, cell));
  const sheetWritten = new Map<string, number>();
  for (const { entityType, entityId, deleted, clock } of [...workspace.ops, ...delivered]) {
    if (entityType !== 'sheet' || deleted) continue;
    sheetWritten.set(entityId, Math.max(clock, sheetWritten.get(entityId) ?? 0));
  }
  /** Whoever writes into a deleted sheet later, not knowing that, brings it back with all its cells. */
  const hasComeBack = ({ entityId, clock }: WorkspaceOperation): boolean =>
    (sheetWritten.get(entityId) ?? 0) > clock;
  for (const edit of delivered) {
    if (toCome.delete(edit.opId)) unseen.get(recordOf(edit))?.push([]);
    if (own.has(edit.opId) || toCome.size === 0 || needsAuthor(edit)) continue;
    const { opId, entityType, entityId } = edit;
    const history = findHistory(entityType, entityId);
    if (opId !== ahead && history.some((each) => each.opId === opId)) continue;
    if ([...history, ...deletionsOf(edit)].some(isToCome)) note(edit);
    if (entityType !== 'sheet' || !edit.deleted || hasComeBack(edit)) continue;
    const cells = ownEdits.filter((each) => isToCome(each) && deletesSheetOf(edit, each));
    for (const cell of new Set(cells.map((each) => each.entityId))) {
      note({ ...edit, entityType: 'cell', entityId: cell });
    }
  }

  return [...unseen.values()].flatMap((lists) => {
    const { entityType, entityId } = lists.flat()[0] as WorkspaceOperation;
    const history = findHistory(entityType, entityId).filter(({ opId }) => opId !== ahead);
    // What another member has written on this device after them is as new to the others.
    const before = writtenIn(
      history.filter(({ opId, deleted }) => !workspace.makers.has(opId) && !deleted),
    );
    const deletions = history
      .slice(0, 1)
      .flatMap(deletionsOf)
      .filter((each) => !hasComeBack(each));
    const ofDevice = mergeOperationLogs(history, deletions).filter(({ opId }) => own.has(opId));
    const others = lists.map((edits) => mergeOperationLogs(edits));
    return [ofDevice, ...others].flatMap((side) => {
      const opposite = side === ofDevice ? mergeOperationLogs(lists.flat()) : ofDevice;
      return [...writtenIn(side)].map(([field, { value, opId }]) => ({
        entityType,
        entityId,
        field,
        userId: own.has(opId) ? userId : writerOf(opId),
        // A line that both sides have written outlasts their crossing, and whoever takes it out later has
        // seen it.
        lines: without(linesOf(value), [
          ...linesOf(before.get(field)?.value),
          ...linesOfLast(opposite, field),
        ]),
      }));
    });
  });
}

/**
 * The same for edits that the node has lost, such as by a restore from a backup, and that this device is
 * about to give back. `known` has the ids of what the room had then. Whoever has written there since could
 * not see them.
 */
export function findTextsOverLost(
  workspace: Pick<WorkspaceState, 'ops' | 'sent' | 'writerOf'>,
  known: ReadonlySet<string>,
): ReplacedText[] {
  const { ops, sent, writerOf } = workspace;
  const before = ops.filter(({ opId }) => known.has(opId));
  const lost = before.filter(({ opId }) => !sent.has(opId));
  if (lost.length === 0) return [];
  const news = ops.filter(({ opId }) => sent.has(opId) && !known.has(opId));
  // They can be anybody's, and the stamps that said whose are gone.
  const makers = new Map(lost.map(({ opId }) => [opId, '']));
  // What this device has written after them repeats their lines, which are new to the others all the same.
  const records = new Set<string>();
  const earlier = before.filter(({ opId, entityType, entityId }) => {
    const record = `${entityType}/${entityId}`;
    if (makers.has(opId)) records.add(record);
    return makers.has(opId) || !records.has(record);
  });
  return findConcurrentTexts({ ops: earlier, makers }, news, { userId: '', writerOf });
}

/**
 * What was written in edits that were held back. Some of it may stay out of the log or be replaced there
 * by other held edits, whose writer had not seen it: after each change of the key, the page shows the log
 * without what it holds.
 */
function textsHeldBack(
  { ops, makers, writerOf, keyEpochQuarantine: held }: WorkspaceState,
  edits: Operations,
): ReplacedText[] {
  const findHistory = historyOf(ops);
  const sides = new Map<string, WorkspaceOperation[]>();
  for (const edit of edits) {
    const epoch = held ? epochOf(held, edit.opId) : 0;
    const key = `${epoch}/${edit.entityType}/${edit.entityId}`;
    const side = sides.get(key);
    if (side) side.push(edit);
    else sides.set(key, [edit]);
  }
  return [...sides.values()].flatMap((side) => {
    const { entityType, entityId } = side[0] as WorkspaceOperation;
    const ids = new Set(side.map(({ opId }) => opId));
    const others = findHistory(entityType, entityId).filter(({ opId }) => !ids.has(opId));
    return [...writtenIn(side)].map(([field, { value, opId }]) => ({
      entityType,
      entityId,
      field,
      userId: makers?.get(opId) ?? writerOf(opId),
      // Whoever took a line out of the log has seen it there.
      lines: without(linesOf(value), linesEverIn(others, field)),
    }));
  });
}

/** What stands now where edits are about to be written over it, but for what their writer knew. */
export const textsUnder = (
  {
    ops,
    makers,
    writerOf,
  }: Pick<LocalWorkspace, 'ops' | 'writerOf'> & Partial<Pick<WorkspaceState, 'makers'>>,
  edits: readonly Change[],
  known: ReadonlySet<string> = new Set(),
): ReplacedText[] =>
  edits.flatMap(({ entityType, entityId, patch = {} }) => {
    if (getRecord(ops, entityType, entityId)?.deleted !== false) return [];
    const history = historyOf(ops)(entityType, entityId).filter(({ deleted }) => !deleted);
    return [...writtenIn(history)]
      .filter(([field, { opId }]) => Object.hasOwn(patch, field) && !known.has(opId))
      .map(([field, { value, opId }]) => ({
        entityType,
        entityId,
        field,
        userId: makers?.get(opId) ?? writerOf(opId),
        lines: linesOf(value),
      }));
  });

/**
 * What was written since where an edit is about to delete a record, or a sheet with its cells. Whoever
 * decided to delete it had not seen that.
 */
function textsDeletedBy(
  workspace: WorkspaceState,
  deletion: WorkspaceOperation,
  isLater: (edit: WorkspaceOperation) => boolean,
): ReplacedText[] {
  const { ops, makers, writerOf } = workspace;
  const [find, findHistory] = [recordsOf(ops), historyOf(ops)];
  // A restored node may have lost the sheet itself, which then comes back and goes in the same review.
  if (find(deletion.entityType, deletion.entityId)?.deleted) return [];
  const cells = ops.filter((each) => deletesSheetOf(deletion, each) && isLater(each));
  const records = new Map([deletion, ...cells].map((each) => [each.entityId, each]));
  return [...records.values()].flatMap(({ entityType, entityId }) => {
    if (find(entityType, entityId)?.deleted !== false) return [];
    const history = findHistory(entityType, entityId);
    const seen = writtenIn(history.filter((each) => !isLater(each)));
    return [...writtenIn(history.filter(isLater))].map(([field, { value, opId }]) => ({
      entityType,
      entityId,
      field,
      userId: makers.get(opId) ?? writerOf(opId),
      lines: without(linesOf(value), linesOf(seen.get(field)?.value)),
    }));
  });
}

/**
 * All that may be missing once a review has put some of the given edits into the log. An edit that the room
 * once had covers only what its writer knew, so what stands under it is no loss.
 */
export function textsAtStake(
  workspace: WorkspaceState,
  edits: Operations,
  reapplied: Operations,
  isOwn: (opId: string) => boolean,
): ReplacedText[] {
  const own = reapplied.filter(({ opId }) => isOwn(opId));
  const deletions = reapplied.filter(({ deleted }) => deleted);
  const isAfter = isAfterIn(workspace);
  return [
    ...textsUnder(workspace, own, new Set(workspace.keyEpochQuarantine?.known)),
    ...deletions.flatMap((each) => textsDeletedBy(workspace, each, isAfter(each))),
    ...textsHeldBack(workspace, edits),
  ];
}
