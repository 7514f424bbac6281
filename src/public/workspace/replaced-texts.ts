// Texts that were replaced by somebody who had not seen them. When two devices write into the same field
// and one of them is offline, or both save in the same moment, the later text counts. What the other one
// had added would be gone, and nobody would know. The device whose edit reached the room last has both
// texts, so it keeps what is missing until its member has decided on it.

import { fieldsOf } from '../common/fields.js';
import { parseJson, textOf } from '../common/text.js';
import { historyOf, type MaterializedRecord, recordsOf } from '../log/core.js';
import { noteOnlyCopy } from '../ui/occupied.js';
import type { LocalWorkspace } from '../ui/page.js';
import { linesOf, type ReplacedText, StoredText, without } from './replaced-texts/text.js';
import type { WorkspaceState } from './state.js';

export {
  findConcurrentTexts,
  findTextsOverLost,
  textsAtStake,
  textsUnder,
} from './replaced-texts/find.js';
export { linesOf, type ReplacedText } from './replaced-texts/text.js';

const KEY = 'wovent-replaced-texts-v1';

/** Finds records, as `recordsOf` makes it: an import alone can bring thousands of texts to look for. */
type FindRecord = ReturnType<typeof recordsOf>;

/** Where a cell is. A review may have left all of its edits out of the log, but its id says it as well. */
export function placeOfCell(
  find: FindRecord,
  id: string,
): { readonly sheetId: string; readonly address: string } {
  const values = find('cell', id)?.values;
  const [sheetId = '', address = ''] = id.split(':');
  return {
    sheetId: textOf(values?.sheetId) || sheetId,
    address: textOf(values?.address) || address,
  };
}

/** The deleted sheet of a cell, which doesn't show whatever is written into it. */
export function deletedSheetOf(
  find: FindRecord,
  { entityType, entityId }: Pick<ReplacedText, 'entityType' | 'entityId'>,
): MaterializedRecord | null {
  if (entityType !== 'cell') return null;
  const sheet = find('sheet', placeOfCell(find, entityId).sheetId);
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
  readonly workspace: LocalWorkspace & Partial<Pick<WorkspaceState, 'reviewedEdits'>>;
}

export interface ReplacedTexts {
  /** Keeps those of which something is missing now. */
  keep(owner: Owner, texts: readonly ReplacedText[]): void;
  /** Those of which something is still missing, with just the missing lines. */
  read(owner: Owner): readonly ReplacedText[];
  /** The member has decided on these lines. */
  settle(owner: Owner, texts: readonly ReplacedText[]): void;
  /** Whether any member has yet to decide on texts of an organization. */
  hasAny(organizationId: string): boolean;
}

const isMissing = ({ lines }: ReplacedText): boolean => lines.length > 0;

const isSamePlace = (one: ReplacedText, other: ReplacedText): boolean =>
  one.entityType === other.entityType &&
  one.entityId === other.entityId &&
  one.field === other.field &&
  one.userId === other.userId;

/** What is left of a kept text: more of it may have gone missing since the member has seen it. */
function undecidedOf(kept: ReplacedText, decided: readonly ReplacedText[]): ReplacedText {
  const seen = decided.find((text) => isSamePlace(kept, text));
  return { ...kept, lines: without(kept.lines, seen?.lines ?? []) };
}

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
      noteOnlyCopy();
    }
  }

  /** The same texts with just the lines that are missing now, which may be none. */
  function compare({ workspace }: Owner, texts: readonly ReplacedText[]): ReplacedText[] {
    const find = recordsOf(workspace.ops);
    return texts.map((text) => ({ ...text, lines: missingLines(find, text) }));
  }

  /** Makes the function that finds the edit which stands in a text's place. */
  function replacementsIn({ ops }: LocalWorkspace) {
    const [find, findHistory] = [recordsOf(ops), historyOf(ops)];
    return (text: ReplacedText): string | undefined => {
      const sheet = deletedSheetOf(find, text);
      return sheet
        ? findHistory('sheet', sheet.id).at(-1)?.opId
        : findHistory(text.entityType, text.entityId).findLast(
            ({ deleted, patch = {} }) => deleted || Object.hasOwn(patch, text.field),
          )?.opId;
    };
  }

  return {
    keep(owner, texts) {
      const missing = compare(owner, texts).filter(isMissing);
      if (missing.length === 0) return;
      const kept = [...textsOf(owner)];
      const replacementOf = replacementsIn(owner.workspace);
      for (const text of missing) {
        const index = kept.findIndex((each) => isSamePlace(each, text));
        const lines = [...(kept[index]?.lines ?? []), ...text.lines];
        const replacedBy = replacementOf(text);
        const joined = { ...text, lines: [...new Set(lines)], replacedBy };
        kept.splice(index < 0 ? kept.length : index, 1, joined);
      }
      write(owner, kept);
    },

    read(owner) {
      const kept = textsOf(owner);
      if (kept.length === 0) return kept;
      const compared = compare(owner, kept);
      // What stands there again is settled, also if somebody takes it out later. But another window may
      // have kept a text that still stands in this one, which has yet to hear of the edit that replaced it.
      // One that was discarded, or made again as a new edit, is in no log any more.
      const { ops, reviewedEdits = [] } = owner.workspace;
      const known = new Set([...ops.map(({ opId }) => opId), ...reviewedEdits]);
      const open = kept
        .map((text, index) => {
          const hasHeard = text.replacedBy === undefined || known.has(text.replacedBy);
          return (hasHeard && compared[index]) || text;
        })
        .filter(isMissing);
      if (JSON.stringify(open) !== JSON.stringify(kept)) write(owner, open);
      return compared.filter(isMissing);
    },

    hasAny: (organizationId) =>
      Object.keys(readAll()).some((key) => key.startsWith(`${organizationId}/`)),

    settle(owner, texts) {
      const open = textsOf(owner).map((kept) => undecidedOf(kept, texts));
      write(owner, open.filter(isMissing));
    },
  };
}
