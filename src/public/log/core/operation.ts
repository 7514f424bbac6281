// What an operation is, which ones count, and in which order they apply.

import { compareTexts } from '../../common/text.js';

export const ENTITY_TYPES = Object.freeze([
  'event',
  'task',
  'note',
  'equipment',
  'member',
  'project',
  'external',
  'shopping',
  'expense',
  'approval',
  'form',
  'file',
  'decision',
  'workspace',
  'sheet',
  'cell',
  'ai-employee',
  'ai-knowledge',
  'ai-assignment',
  'ai-worklog',
  'ai-training',
  'ai-report',
  'ai-report-config',
  'template',
] as const);

export type EntityType = (typeof ENTITY_TYPES)[number];

/** One change to one entity: a patch of its fields with any JSON values, or its deletion. */
export interface WorkspaceOperation {
  readonly opId: string;
  readonly actor: string;
  readonly clock: number;
  readonly entityType: EntityType;
  readonly entityId: string;
  readonly patch?: Readonly<Record<string, unknown>>;
  readonly deleted?: true;
}

const knownTypes: ReadonlySet<unknown> = new Set(ENTITY_TYPES);

const isShortText = (value: unknown): boolean => typeof value === 'string' && value.length <= 100;

export function validOperation(operation: unknown): operation is WorkspaceOperation {
  if (typeof operation !== 'object' || operation === null) return false;
  const { opId, actor, clock, entityType, entityId, patch, deleted } = operation as Partial<
    Record<keyof WorkspaceOperation, unknown>
  >;
  return (
    isShortText(opId) &&
    isShortText(actor) &&
    isShortText(entityId) &&
    Number.isSafeInteger(clock) &&
    (clock as number) > 0 &&
    knownTypes.has(entityType) &&
    (deleted === true || (typeof patch === 'object' && patch !== null && !Array.isArray(patch)))
  );
}

/** Whether a character is one of 0-9 and a-z, which the collation orders by their codes. */
const isPlain = (code: number): boolean =>
  (code >= 0x61 && code <= 0x7a) || (code >= 0x30 && code <= 0x39);

/**
 * Compares as the collator does, but calls it only when the first difference isn't between two
 * plain characters, because the call is slow.
 */
function collate(a: string, b: string): number {
  if (a === b) return 0;
  let index = 0;
  while (a.charCodeAt(index) === b.charCodeAt(index)) index += 1;
  const [codeA, codeB] = [a.charCodeAt(index), b.charCodeAt(index)];
  return isPlain(codeA) && isPlain(codeB) ? codeA - codeB : compareTexts(a, b);
}

/**
 * The order of two ids. Different texts can be equal to the collation (an accent can be written in
 * two ways); their code units then decide, so that no order depends on what arrived first.
 */
export const compareIds = (a: string, b: string): number =>
  collate(a, b) || (a === b ? 0 : a < b ? -1 : 1);

/** The order in which operations apply. */
export const compareOperations = (a: WorkspaceOperation, b: WorkspaceOperation): number =>
  a.clock - b.clock || collate(a.actor, b.actor) || compareIds(a.opId, b.opId);

/**
 * A new list of the operations in order. Where nearly every clock between the lowest and the highest is
 * in use, as in logs from before clocks followed the time, a counting sort comes first, which halves the
 * time.
 */
export function sortOperations(operations: readonly WorkspaceOperation[]): WorkspaceOperation[] {
  let lowest = Number.POSITIVE_INFINITY;
  let highest = 0;
  for (const { clock } of operations) {
    if (clock < lowest) lowest = clock;
    if (clock > highest) highest = clock;
  }
  if (highest - lowest > 4 * operations.length) return operations.toSorted(compareOperations);
  const counts = new Uint32Array(highest - lowest + 1);
  for (const { clock } of operations) counts[clock - lowest] = (counts[clock - lowest] ?? 0) + 1;
  let before = 0;
  const places = counts.map((count) => {
    before += count;
    return before - count;
  });
  const dealt = operations.slice();
  for (const operation of operations) {
    const place = places[operation.clock - lowest] ?? 0;
    dealt[place] = operation;
    places[operation.clock - lowest] = place + 1;
  }
  return dealt.sort(compareOperations);
}
