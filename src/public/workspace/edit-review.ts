// What a member has to know before old edits go into a workspace in which others went on working, and
// what of these edits may go in.

import { textOf } from '../common/text.js';
import {
  historyOf,
  type MaterializedRecord,
  recordsOf,
  type WorkspaceOperation,
} from '../log/core.js';
import { deletesSheetOf, idOf, trustedOperations, type WorkspaceState } from './state.js';

/** What others did since to the record of an edit, or to the sheet of a cell. */
type Since = 'nothing' | 'changed' | 'deleted' | 'sheet-deleted';

export interface ConsideredEdit {
  readonly edit: WorkspaceOperation;
  /** What goes in of it: the edit itself, one with fewer fields, or null. */
  readonly reapplied: WorkspaceOperation | null;
  readonly since: Since;
  /** What its record holds now, or held when it was deleted. */
  readonly values: MaterializedRecord['values'];
  /** Where a cell is, in words; else empty. */
  readonly place: string;
  /** What stands now in the fields that the edit writes, where that is something else. */
  readonly present: readonly string[];
}

/** Fields that a page adds to each edit by itself, and the place of a cell. */
export const ADDED: ReadonlySet<string> = new Set([
  'veskContextUpdatedAt',
  'veskContextUserId',
  'sheetId',
  'address',
]);

/**
 * Makes the tests for what was written after an edit, by somebody who had not seen it. What another device
 * wrote a little earlier counts as well, if this one had yet to fetch it.
 */
export function isAfterIn({
  restoredTo = Number.POSITIVE_INFINITY,
  keyEpochQuarantine,
}: WorkspaceState) {
  const { seenTo = Number.POSITIVE_INFINITY, known, edits = [] } = keyEpochQuarantine ?? {};
  const [seen, held] = [new Set(known), new Set(edits.map(idOf))];
  return (edit: WorkspaceOperation) => {
    const isExact = known !== undefined && held.has(edit.opId);
    const isNews = ({ opId, clock }: WorkspaceOperation): boolean =>
      isExact ? !seen.has(opId) : clock > seenTo;
    return (other: WorkspaceOperation): boolean =>
      other.clock >= edit.clock ||
      other.clock > restoredTo ||
      (other.actor !== edit.actor && isNews(other));
  };
}

/**
 * Considers edits of the signed-in member, and edits that the room once had, before they are reapplied.
 * The member's own, which nobody has seen yet, all go in and win. Of the others, whatever somebody has
 * written or deleted since stays as it is: reapplied, an edit of two weeks ago would count as the
 * latest.
 */
export function considerEdits(
  workspace: WorkspaceState,
  edits: readonly WorkspaceOperation[],
  isOwn: (opId: string) => boolean,
): ConsideredEdit[] {
  const considered = new Set(edits.map(idOf));
  const trusted = trustedOperations(workspace);
  const others = trusted.some(({ opId }) => considered.has(opId))
    ? trusted.filter(({ opId }) => !considered.has(opId))
    : trusted;
  const [findRecord, findHistory] = [recordsOf(others), historyOf(others)];
  const isAfter = isAfterIn(workspace);

  /** Whoever writes into a sheet also sets its time stamp, which brings a deleted one back. */
  const bringsBack = (sheetId: string): boolean =>
    edits.findLast(
      ({ opId, entityType, entityId }) =>
        entityType === 'sheet' && entityId === sheetId && isOwn(opId),
    )?.patch !== undefined;

  function consider(edit: WorkspaceOperation): ConsideredEdit {
    const { entityType, entityId, patch = {} } = edit;
    const record = findRecord(entityType, entityId);
    const sheetId = textOf(patch.sheetId ?? record?.values.sheetId);
    const sheet = entityType === 'cell' ? findRecord('sheet', sheetId) : null;
    const cells = edit.deleted ? others.filter((each) => deletesSheetOf(edit, each)) : [];
    const later = [...findHistory(entityType, entityId), ...cells].filter(isAfter(edit));
    const written = new Set(later.flatMap((each) => Object.keys(each.patch ?? {})));
    const isDeleted = record?.deleted || sheet?.deleted;
    const change = isDeleted ? 'deleted' : 'changed';
    const isHidden = sheet?.deleted && !(isOwn(edit.opId) && bringsBack(sheetId));
    const hasChanged = sheet?.deleted || later.length > 0;
    const since = isHidden ? 'sheet-deleted' : hasChanged ? change : 'nothing';
    const values = isDeleted ? {} : (record?.values ?? {});
    const fields = edit.deleted ? ['title', 'name', 'body'] : Object.keys(patch);
    const present = fields
      .filter((name) => !ADDED.has(name) && textOf(values[name]) !== textOf(patch[name]))
      .map((name) => textOf(values[name]))
      .filter((text) => text !== '');

    function remaining(): WorkspaceOperation | null {
      if (isOwn(edit.opId)) return edit;
      // One that claims to be of another organization would have all the others refused with it.
      const isForeign = patch.scopeOrganizationId && patch.scopeOrganizationId !== workspace.id;
      if (isForeign) return null;
      if (since === 'nothing') return edit;
      if (since !== 'changed' || edit.deleted) return null;
      const kept = Object.entries(patch).filter(([name]) => !written.has(name));
      if (kept.length === Object.keys(patch).length) return edit;
      return kept.every(([name]) => ADDED.has(name))
        ? null
        : { ...edit, patch: Object.fromEntries(kept) };
    }

    const address = textOf(patch.address ?? record?.values.address);
    const place = sheet ? `${address} in “${textOf(sheet.values.title)}”` : '';
    return { edit, since, values: record?.values ?? {}, place, present, reapplied: remaining() };
  }

  return edits.map(consider);
}

/** What goes in, in this order: the member's own edits come last, and so they win. */
export function reappliedOf(
  considered: readonly ConsideredEdit[],
  isOwn: (opId: string) => boolean,
): WorkspaceOperation[] {
  const reapplied = considered.flatMap(({ reapplied }) => reapplied ?? []);
  return [
    ...reapplied.filter(({ opId }) => !isOwn(opId)),
    ...reapplied.filter(({ opId }) => isOwn(opId)),
  ];
}
