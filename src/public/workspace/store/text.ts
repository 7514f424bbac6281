// The stored form of the page's workspaces: one JSON text in the browser's storage.

import { fieldsOf, listOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';
import { mergeOperationLogs, type WorkspaceOperation } from '../../log/core.js';
import type { KeyEpochQuarantine, LocalWorkspace } from '../../ui/page.js';

export interface StoredWorkspaces {
  /** In the order in which they came to this device. */
  workspaces: LocalWorkspace[];
  active: string | null;
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];

const countOf = (value: unknown): number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : 0;

const isHeld = (value: unknown): value is KeyEpochQuarantine =>
  Array.isArray(fieldsOf(value).edits);

function readWorkspace(stored: unknown): LocalWorkspace | null {
  const value = fieldsOf(stored);
  const { id, keyEpoch } = value;
  if (typeof id !== 'string') return null;
  const workspace: LocalWorkspace = {
    id,
    secret: textOf(value.secret),
    name: textOf(value.name),
    kind: textOf(value.kind),
    ops: Array.isArray(value.ops) ? mergeOperationLogs(value.ops) : [],
    sent: new Set(textsOf(value.sent)),
    cursor: countOf(value.cursor),
    created: countOf(value.created),
    keyEpochQuarantine: isHeld(value.keyEpochQuarantine) ? value.keyEpochQuarantine : null,
    setAsideEdits: listOf(value.setAsideEdits).filter(isHeld),
    reviewedEdits: textsOf(value.reviewedEdits),
  };
  if (typeof value.lastIv === 'string') workspace.lastIv = value.lastIv;
  if (countOf(keyEpoch) > 0) workspace.keyEpoch = countOf(keyEpoch);
  if (countOf(value.keyRestored) > 0) workspace.keyRestored = countOf(value.keyRestored);
  return workspace;
}

/** Reads the stored text; anything that is not one reads as an empty store. */
export function readStore(text: string | null): StoredWorkspaces {
  try {
    const { workspaces, active } = fieldsOf(JSON.parse(text ?? '{}'));
    if (Array.isArray(workspaces)) {
      return {
        workspaces: workspaces.map(readWorkspace).filter((workspace) => workspace !== null),
        active: typeof active === 'string' ? active : null,
      };
    }
  } catch {
    // Not JSON: there is nothing to save from it.
  }
  return { workspaces: [], active: null };
}

// Operations never change, and every save writes all of them: their texts are made once.
const operationTexts = new WeakMap<WorkspaceOperation, string>();

function operationText(operation: WorkspaceOperation): string {
  let text = operationTexts.get(operation);
  if (text === undefined) {
    text = JSON.stringify(operation);
    operationTexts.set(operation, text);
  }
  return text;
}

function workspaceText(workspace: LocalWorkspace): string {
  // Windows that hold the same must write the same text, whenever each of them learned of it.
  const { ops, sent, lastIv, ...fields } = workspace;
  const head = JSON.stringify({ ...fields, lastIv, sent: [...sent] });
  return `${head.slice(0, -1)},"ops":[${ops.map(operationText).join()}]}`;
}

export const storeText = ({ workspaces, active }: Readonly<StoredWorkspaces>): string =>
  `{"workspaces":[${workspaces.map(workspaceText).join()}],"active":${JSON.stringify(active)}}`;

/**
 * The operations that stand for a log until it has been downloaded again. The latest one keeps the
 * clock: without it, edits made before that download would count as old ones. The `workspace` record
 * spares a new one.
 */
export function anchorsOf(id: string, ops: readonly WorkspaceOperation[]): WorkspaceOperation[] {
  const latest = ops.at(-1);
  const own = ops.findLast(
    ({ entityType, entityId }) => entityType === 'workspace' && entityId === id,
  );
  return ops.filter((each) => each === latest || each === own);
}

/**
 * What a workspace cannot do without when the browser has no room for all of it. The rest is
 * downloaded again after the next load.
 */
function essentialsOf(workspace: LocalWorkspace): LocalWorkspace {
  const { id, ops, sent } = workspace;
  const anchors = new Set(anchorsOf(id, ops));
  const kept = ops.filter((each) => anchors.has(each) || !sent.has(each.opId));
  const keptAndSent = kept.map(({ opId }) => opId).filter((opId) => sent.has(opId));
  return { ...workspace, ops: kept, sent: new Set(keptAndSent), cursor: 0, lastIv: undefined };
}

export const essentialStoreText = ({ workspaces, active }: Readonly<StoredWorkspaces>): string =>
  storeText({ workspaces: workspaces.map(essentialsOf), active });
