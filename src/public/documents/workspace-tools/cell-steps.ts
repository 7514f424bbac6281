// What this page wrote into cells, step by step, so that the member can take it back. The log only grows:
// taking a step back writes the earlier texts anew. A cell that somebody has changed since stays as it is.

import { textOf } from '../../common/text.js';
import { historyOf, type WorkspaceOperation } from '../../log/core.js';
import type { Change, LocalWorkspace } from '../../ui/page.js';
import type { BlockNote } from './block-note.js';
import { cellChange, type SheetTexts } from './sheet-cells.js';

interface Write {
  readonly cellId: string;
  readonly address: string;
  readonly opId: string;
}

interface Step {
  readonly writes: readonly Write[];
  readonly note: BlockNote | undefined;
}

interface StepBack {
  readonly changes: readonly Change[];
  /** The cells that somebody has changed since. */
  readonly kept: readonly string[];
  /** Forgets the step, once the changes are in the log. */
  done(): void;
}

const setsText = ({ patch, deleted }: WorkspaceOperation): boolean =>
  deleted === true || (patch !== undefined && 'value' in patch);

export function createCellSteps() {
  const steps = new Map<string, Step[]>();
  /**
   * An operation that brought an earlier text back, and the one that had written this text first. In the
   * steps before, the cell counts as holding the latter.
   */
  const origins = new Map<string, string>();
  const originOf = (opId: string): string => {
    let origin = opId;
    for (let next = origins.get(origin); next !== undefined; next = origins.get(origin)) {
      origin = next;
    }
    return origin;
  };
  const writesTo = ({ ops }: LocalWorkspace) => {
    const history = historyOf(ops);
    return (cellId: string) => history('cell', cellId).filter(setsText);
  };

  return {
    /** Remembers changes of cells that have just been written, and what the page says about them. */
    add(
      workspace: LocalWorkspace,
      sheetId: string,
      changes: readonly Change[],
      note?: BlockNote,
    ): void {
      const find = writesTo(workspace);
      const writes = changes.flatMap(({ entityId, patch }): Write[] => {
        const opId = find(entityId).at(-1)?.opId;
        return opId === undefined
          ? []
          : [{ cellId: entityId, address: textOf(patch?.address), opId }];
      });
      const earlier = steps.get(sheetId) ?? [];
      earlier.push({ writes, note });
      steps.set(sheetId, earlier);
    },

    /** What there is to say about the sheet's last step. */
    noteOf: (sheetId: string): BlockNote | undefined => steps.get(sheetId)?.at(-1)?.note,

    /** Whether a change of the sheet can change what there is to say about it. */
    hasNotes(sheetId: string): boolean {
      const own = steps.get(sheetId) ?? [];
      // Of an earlier step, only the fixed cells are still named.
      return own.at(-1)?.note !== undefined || own.some(({ note }) => note?.fixed.length);
    },

    /** The cells that still hold a formula's last result in its place. */
    fixedIn(sheetId: string, texts: SheetTexts): readonly string[] {
      const fixed = new Map((steps.get(sheetId) ?? []).flatMap(({ note }) => note?.fixed ?? []));
      return [...fixed.keys()].filter((address) => (texts[address] ?? '') === fixed.get(address));
    },

    /** How to take back the sheet's last step that wrote anything: an import of the same file doesn't. */
    stepBack(workspace: LocalWorkspace, sheetId: string): StepBack | null {
      const own = steps.get(sheetId) ?? [];
      const index = own.findLastIndex(({ writes }) => writes.length > 0);
      const step = own[index];
      if (!step) return null;
      const find = writesTo(workspace);
      const changes: Change[] = [];
      const kept: string[] = [];
      const earlier = new Map<string, string>();
      for (const { cellId, address, opId } of step.writes) {
        const writes = find(cellId);
        const last = writes.at(-1);
        if (last === undefined || originOf(last.opId) !== opId) {
          kept.push(address);
          continue;
        }
        // Not the text that the cell showed then: another member's edit may have arrived in between.
        const before = writes[writes.findIndex((write) => write.opId === opId) - 1];
        changes.push({
          ...cellChange(sheetId, address, textOf(before?.patch?.value)),
          entityId: cellId,
        });
        if (before) earlier.set(cellId, originOf(before.opId));
      }
      return {
        changes,
        kept,
        done() {
          own.splice(index);
          const findNew = writesTo(workspace);
          for (const [cellId, origin] of earlier) {
            const opId = findNew(cellId).at(-1)?.opId;
            if (opId !== undefined && opId !== origin) origins.set(opId, origin);
          }
        },
      };
    },

    clear(): void {
      steps.clear();
      origins.clear();
    },
  };
}
