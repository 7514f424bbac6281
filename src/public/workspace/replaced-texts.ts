// Texts that were replaced by somebody who had not seen them. When two devices write into the same field
// and one of them is offline, or both save in the same moment, the later text counts. What the other one
// had added would be gone, and nobody would know. The device whose edit reached the room last has both
// texts, so it keeps what is missing until its member has decided on it.

import { fieldsOf } from '../common/fields.js';
import { type Infer, is } from '../common/shapes.js';
import { parseJson, textOf } from '../common/text.js';
import {
  type EntityType,
  getRecord,
  historyOf,
  type MaterializedRecord,
  mergeOperationLogs,
  recordsOf,
  type WorkspaceOperation,
} from '../log/core.js';
import type { Change, LocalWorkspace } from '../ui/page.js';
import { needsAuthor } from './authors.js';
import { deletesSheetOf, type WorkspaceState } from './state.js';

const KEY = 'wovent-replaced-texts-v1';

const isText = is.text();

const StoredText = is.object({
  entityType: (value): value is EntityType => isText(value),
  entityId: isText,
  field: isText,
  /** Who wrote it; empty when the relay doesn't say. */
  userId: isText,
  /** The lines that were new in it. */
  lines: is.list(isText),
});

export type ReplacedText = Infer<typeof StoredText>;

type Operations = readonly WorkspaceOperation[];

/** The fields in which members write, besides those of a form, whose names begin with "f_". */
const WRITTEN = new Set('title body owner date time quantity unit estimatedCost value'.split(' '));
const isWritten = (field: string): boolean => WRITTEN.has(field) || field.startsWith('f_');

const linesOf = (value: unknown): string[] =>
  textOf(value)
    .split(/\r\n?|\n/)
    .map((line) => line.trimEnd())
    .filter((line) => line.trim() !== '');

const without = (lines: readonly string[], others: readonly string[]): string[] => {
  const known = new Set(others);
  return lines.filter((line) => !known.has(line));
};

/** The last value of each field, and whose it is. What its own writer has deleted again is no loss. */
function writtenIn(edits: Operations): ReadonlyMap<string, { value: unknown; opId: string }> {
  const written = new Map<string, { value: unknown; opId: string }>();
  for (const { opId, deleted, patch = {} } of edits) {
    if (deleted) written.clear();
    for (const [field, value] of Object.entries(patch)) {
      if (isWritten(field)) written.set(field, { value, opId });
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
  for (const edit of delivered) {
    if (toCome.delete(edit.opId)) unseen.get(recordOf(edit))?.push([]);
    if (own.has(edit.opId) || toCome.size === 0 || needsAuthor(edit)) continue;
    const { opId, entityType, entityId, patch } = edit;
    const history = findHistory(entityType, entityId);
    if (opId !== ahead && history.some((each) => each.opId === opId)) continue;
    // Whoever deletes a sheet deletes the cells that they know. Others may have filled more of them.
    const sheet = entityType === 'cell' ? findHistory('sheet', textOf(patch?.sheetId)) : [];
    const deletions = sheet.filter((each) => deletesSheetOf(each, edit));
    if ([...history, ...deletions].some(isToCome)) note(edit);
    if (entityType !== 'sheet' || !edit.deleted) continue;
    const cells = workspace.ops.filter((each) => isToCome(each) && deletesSheetOf(edit, each));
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
    const others = lists.map((edits) => mergeOperationLogs(edits));
    return [history.filter(({ opId }) => own.has(opId)), ...others].flatMap((side) =>
      [...writtenIn(side)].map(([field, { value, opId }]) => ({
        entityType,
        entityId,
        field,
        userId: own.has(opId) ? userId : writerOf(opId),
        lines: without(linesOf(value), linesOf(before.get(field)?.value)),
      })),
    );
  });
}

/**
 * The same for edits that the node has lost, such as by a restore from a backup, and that this device is
 * about to give back. `before` is what the room had then. Whoever has written there since could not see
 * them.
 */
export function findTextsOverLost(
  workspace: Pick<WorkspaceState, 'ops' | 'sent' | 'writerOf'>,
  before: Operations,
): ReplacedText[] {
  const { ops, sent, writerOf } = workspace;
  const kept = new Set(ops.map(({ opId }) => opId));
  const lost = before.filter(({ opId }) => kept.has(opId) && !sent.has(opId));
  if (lost.length === 0) return [];
  const known = new Set(before.map(({ opId }) => opId));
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

/** What stands now where edits are about to be written over it. */
export const textsUnder = (
  {
    ops,
    makers,
    writerOf,
  }: Pick<LocalWorkspace, 'ops' | 'writerOf'> & Partial<Pick<WorkspaceState, 'makers'>>,
  edits: readonly Change[],
): ReplacedText[] =>
  edits.flatMap(({ entityType, entityId, patch = {} }) => {
    if (getRecord(ops, entityType, entityId)?.deleted !== false) return [];
    const history = historyOf(ops)(entityType, entityId).filter(({ deleted }) => !deleted);
    return [...writtenIn(history)]
      .filter(([field]) => Object.hasOwn(patch, field))
      .map(([field, { value, opId }]) => ({
        entityType,
        entityId,
        field,
        userId: makers?.get(opId) ?? writerOf(opId),
        lines: linesOf(value),
      }));
  });

/** Finds records, as `recordsOf` makes it: an import alone can bring thousands of texts to look for. */
type FindRecord = ReturnType<typeof recordsOf>;

/** The deleted sheet of a cell, which doesn't show whatever is written into it. */
export function deletedSheetOf(
  find: FindRecord,
  { entityType, entityId }: Pick<ReplacedText, 'entityType' | 'entityId'>,
): MaterializedRecord | null {
  if (entityType !== 'cell') return null;
  const sheet = find('sheet', textOf(find('cell', entityId)?.values.sheetId));
  return sheet?.deleted ? sheet : null;
}

/** The lines of a text that its record doesn't show now. */
export function missingLines(find: FindRecord, text: ReplacedText): string[] {
  const record = find(text.entityType, text.entityId);
  const isShown = record && !record.deleted && !deletedSheetOf(find, text);
  return without(text.lines, isShown ? linesOf(record.values[text.field]) : []);
}

/** Whose the texts are to decide on, and in which organization. */
interface Owner {
  readonly userId: string;
  readonly workspace: LocalWorkspace;
}

export interface ReplacedTexts {
  /** Keeps those of which something is missing now. */
  keep(owner: Owner, texts: readonly ReplacedText[]): void;
  /** Those of which something is still missing, with just the missing lines. */
  read(owner: Owner): readonly ReplacedText[];
  /** The member has decided on these. */
  settle(owner: Owner, texts: readonly ReplacedText[]): void;
  /** Whether any member has yet to decide on texts of an organization. */
  hasAny(organizationId: string): boolean;
}

const isSamePlace = (one: ReplacedText, other: ReplacedText): boolean =>
  one.entityType === other.entityType &&
  one.entityId === other.entityId &&
  one.field === other.field &&
  one.userId === other.userId;

export function createReplacedTexts(storage: Pick<Storage, 'getItem' | 'setItem'>): ReplacedTexts {
  /** What a full storage has refused. It lasts as long as the page. */
  let refused: string | undefined;

  // Read each time, since other windows write it too.
  const readAll = () => fieldsOf(parseJson(refused ?? storage.getItem(KEY) ?? ''));

  const keyOf = ({ userId, workspace }: Owner): string => `${workspace.id}/${userId}`;

  function textsOf(owner: Owner): readonly ReplacedText[] {
    const texts = readAll()[keyOf(owner)];
    return Array.isArray(texts) ? texts.filter(StoredText) : [];
  }

  function write(owner: Owner, texts: readonly ReplacedText[]): void {
    const { [keyOf(owner)]: _, ...others } = readAll();
    const text = JSON.stringify(texts.length > 0 ? { ...others, [keyOf(owner)]: texts } : others);
    refused = undefined;
    try {
      storage.setItem(KEY, text);
    } catch {
      refused = text;
    }
  }

  function stillMissing({ workspace }: Owner, texts: readonly ReplacedText[]): ReplacedText[] {
    const find = recordsOf(workspace.ops);
    return texts
      .map((text) => ({ ...text, lines: missingLines(find, text) }))
      .filter(({ lines }) => lines.length > 0);
  }

  return {
    keep(owner, texts) {
      const missing = stillMissing(owner, texts);
      if (missing.length === 0) return;
      const kept = [...textsOf(owner)];
      for (const text of missing) {
        const index = kept.findIndex((each) => isSamePlace(each, text));
        const lines = [...(kept[index]?.lines ?? []), ...text.lines];
        kept.splice(index < 0 ? kept.length : index, 1, { ...text, lines: [...new Set(lines)] });
      }
      write(owner, kept);
    },

    read(owner) {
      const kept = textsOf(owner);
      if (kept.length === 0) return kept;
      const missing = stillMissing(owner, kept);
      // What stands there again is settled, also if somebody takes it out later.
      if (JSON.stringify(missing) !== JSON.stringify(kept)) write(owner, missing);
      return missing;
    },

    hasAny: (organizationId) =>
      Object.keys(readAll()).some((key) => key.startsWith(`${organizationId}/`)),

    settle(owner, texts) {
      const isOpen = (kept: ReplacedText) => !texts.some((text) => isSamePlace(kept, text));
      write(owner, textsOf(owner).filter(isOpen));
    },
  };
}
