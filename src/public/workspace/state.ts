// A workspace's sync state and every step that changes it. To all other modules it is read-only.
//
// What holds after each step:
//   1. `ops` is a merged log: valid operations, each `opId` once, in order. A change replaces the list.
//   2. Each operation in it is one of three kinds:
//        sent         in `sent`: the relay accepted it from this device or delivered it in a pull
//        transferred  in `transferred`: only the device channel brought it. Any editor can forge such
//                     an operation, so it is shown, but never stored, pushed or held. After a key
//                     change, what the room had under the last key is shown in the same way,
//                     and stored as `carried`
//        unsent       in neither: the next push takes it, or that of the member who made it
//   3. The operations of the room's first `cursor` envelopes are in `ops` and `sent`, and `lastIv` is
//      the IV of the last of those envelopes.
//   4. `sent` and `cursor` only grow. They start again when the key changes or the node has lost a
//      part of the room, and `restarts` then counts up. It also does when an edit has given
//      way to one that the room holds under its id.
//   5. A held edit belongs to one member, and is neither in `sent` nor in `reviewedEdits`.

import { textOf } from '../common/text.js';
import { type StandingOf, standingIn } from '../log/authorship.js';
import {
  getRecord,
  historyOf,
  mergeOperationLogs,
  newOperation,
  validOperation,
  type WorkspaceOperation,
} from '../log/core.js';
import type { OperationEnvelope } from '../log/crypto.js';
import type { Change, KeyEpochQuarantine, LocalWorkspace } from '../ui/page.js';
import {
  type Authors,
  authorIn,
  needsAuthor,
  readStamp,
  type SignedIn,
  type Stamp,
} from './authors.js';
import { dateEdits } from './edit-clocks.js';
import { groupByMember, type HeldEdits, heldForAnybody, holdEdits } from './held-edits.js';
import { byId, displacedEdits, isDisplaced, madeAgain } from './taken-ids.js';

export interface WorkspaceState extends LocalWorkspace, HeldEdits, Authors {
  readonly sent: ReadonlySet<string>;
  /** How many of the room's envelopes this device has pulled. */
  readonly cursor: number;
  /** Every sealing has an IV of its own, so this one shows whether the room is still the same. */
  readonly lastIv?: string | undefined;
  readonly created: number;
  /** When a node restored from a backup last brought back an earlier key, in ms since 1970. */
  readonly keyRestored?: number | undefined;
  /**
   * The ids of edits that no old copy may bring back: those that were reapplied or discarded in a
   * review, and those whose id turned out to be another edit's in the room.
   */
  readonly reviewedEdits?: readonly string[];
  /**
   * After a node was restored from a backup: the latest clock that the backup still had. What the
   * room has beyond it was written since, even where lost edits had higher clocks.
   */
  readonly restoredTo?: number | undefined;
  /** In memory only. */
  readonly signedIn?: SignedIn | undefined;
  /** Who wrote the latest operations that need no stamp. In memory only. */
  readonly writers: ReadonlyMap<string, string>;
  /** In memory only. */
  readonly transferred: ReadonlySet<string>;
  /** What the room had before its key changed, until it has been downloaded anew. */
  readonly carried: Operations;
  /** In memory only. */
  readonly restarts: number;
}

/** Enough to name whoever wrote what arrives while a record is open. */
const KEPT_WRITERS = 500;

type Operations = readonly WorkspaceOperation[];
type Identity = Pick<WorkspaceState, 'id' | 'secret' | 'name' | 'kind' | 'created'>;

export const idOf = ({ opId }: WorkspaceOperation): string => opId;

export function newWorkspace(fields: Identity & Partial<WorkspaceState>): WorkspaceState {
  let known: { readonly ops: Operations; readonly standing: StandingOf } | undefined;
  const workspace: WorkspaceState = {
    ops: [],
    sent: new Set(),
    cursor: 0,
    stamps: new Map(),
    stampedTo: 0,
    managers: [],
    makers: new Map(),
    writers: new Map(),
    transferred: new Set(),
    carried: [],
    restarts: 0,
    writerOf: (opId) => workspace.stamps.get(opId)?.userId ?? workspace.writers.get(opId) ?? '',
    standing(type, id) {
      const { ops } = workspace;
      if (known?.ops !== ops) {
        const authorOf = (opId: string) => authorIn(workspace, opId, workspace.signedIn);
        known = { ops, standing: standingIn(ops, authorOf) };
      }
      return known.standing(type, id);
    },
    ...fields,
  };
  return workspace;
}

/** The log without the operations that only the device channel brought. */
export const trustedOperations = ({ ops, transferred }: WorkspaceState): Operations =>
  transferred.size === 0 ? ops : ops.filter(({ opId }) => !transferred.has(opId));

/** The edits that the relay is not known to hold, in log order. */
export const unsentEdits = (workspace: WorkspaceState): WorkspaceOperation[] =>
  trustedOperations(workspace).filter(({ opId }) => !workspace.sent.has(opId));

/** Whether a member made an edit. Others may have left theirs in this browser. */
export const isEditBy = (userId: string, { makers }: WorkspaceState, opId: string): boolean =>
  userId !== '' && makers.get(opId) === userId;

/** The unsent edits that the given accounts made, in log order. */
export function unsentEditsBy(
  userIds: ReadonlySet<string>,
  workspace: WorkspaceState,
): WorkspaceOperation[] {
  const { makers, sent } = workspace;
  const isTheirs = (opId: string): boolean => userIds.has(makers.get(opId) ?? '');
  // The makers are few, and the log can be long.
  if (![...makers.keys()].some((opId) => isTheirs(opId) && !sent.has(opId))) return [];
  return unsentEdits(workspace).filter(({ opId }) => isTheirs(opId));
}

/** Whether an edit is known to be another member's, whose session has not sent it yet. */
function isLeftBehind(userId: string, { makers, sent }: WorkspaceState, opId: string): boolean {
  const maker = makers.get(opId);
  return maker !== undefined && maker !== userId && !sent.has(opId);
}

/** What an edit belongs to: its record, or the sheet of a cell. */
function wholeOf({ ops }: WorkspaceState, edit: WorkspaceOperation): string {
  const { entityType, entityId } = edit;
  if (entityType !== 'cell') return `${entityType}/${entityId}`;
  return `sheet/${textOf(getRecord(ops, 'cell', entityId)?.values.sheetId)}`;
}

/**
 * The unsent edits that a member's session sends, in log order. Those that another member left in
 * this browser wait for that member, who may have had no right to send them. But where this member
 * has gone on with the same record, they go along, or the others would get half of it.
 */
export function editsToSend(workspace: WorkspaceState, userId: string): WorkspaceOperation[] {
  const unsent = unsentEdits(workspace);
  const isWaiting = ({ opId }: WorkspaceOperation) => isLeftBehind(userId, workspace, opId);
  if (!unsent.some(isWaiting)) return unsent;
  const continued = new Set(
    unsent
      .filter((edit) => !edit.deleted && !isWaiting(edit))
      .map((edit) => wholeOf(workspace, edit)),
  );
  return unsent.filter((edit) => !isWaiting(edit) || continued.has(wholeOf(workspace, edit)));
}

/**
 * An edit without the fields that later edits have overwritten, and without any fields if its
 * record has been deleted since. Every device shows the same result without them. So a text that
 * was too long for the relay no longer blocks the edit once somebody has shortened it.
 */
export function withoutOverwritten(
  workspace: WorkspaceState,
  edit: WorkspaceOperation,
  userId: string,
): WorkspaceOperation {
  const history = historyOf(trustedOperations(workspace))(edit.entityType, edit.entityId);
  const later = history
    .slice(history.findIndex(({ opId }) => opId === edit.opId) + 1)
    .filter(({ opId }) => !isLeftBehind(userId, workspace, opId));
  const overwritten = new Set(later.flatMap(({ patch = {} }) => Object.keys(patch)));
  const fields = later.at(-1)?.deleted
    ? []
    : Object.entries(edit.patch ?? {}).filter(([name]) => !overwritten.has(name));
  return { ...edit, patch: Object.fromEntries(fields) };
}

// In place, because page modules and a running sync step keep the object.
function assign(workspace: WorkspaceState, fields: Partial<WorkspaceState>): void {
  Object.assign(workspace, fields);
}

/** Sets fields that have no bearing on the log. */
export const setDetails: (
  workspace: WorkspaceState,
  details: Partial<
    Pick<
      WorkspaceState,
      'name' | 'kind' | 'keyEpoch' | 'keyRestored' | 'restoredTo' | 'managers' | 'signedIn'
    >
  >,
) => void = assign;

/** Notes who made edits that the room has not confirmed. */
export function noteMakers(
  workspace: WorkspaceState,
  edits: Operations,
  makerOf: (edit: WorkspaceOperation, index: number) => string | undefined,
): void {
  const makers = new Map(workspace.makers);
  for (const [index, edit] of edits.entries()) {
    const maker = makerOf(edit, index);
    if (maker) makers.set(edit.opId, maker);
  }
  assign(workspace, { makers });
}

/** Takes the relay's stamps of some of the room's envelopes, the first of which stands at `from`. */
export function takeStamps(
  workspace: WorkspaceState,
  from: number,
  envelopes: readonly OperationEnvelope[],
  isNeeded: (opId: string) => boolean,
): void {
  // Changed in place like `sent`, because copying it for each page would be slow.
  const stamps = workspace.stamps as Map<string, Stamp>;
  for (const [index, envelope] of envelopes.entries()) {
    if (isNeeded(envelope.id)) stamps.set(envelope.id, readStamp(envelope, from + index));
  }
  const latest = envelopes
    .slice(-KEPT_WRITERS)
    .map((each) => [each.id, readStamp(each, 0).userId] as const);
  const writers = new Map([...workspace.writers, ...latest].slice(-KEPT_WRITERS));
  const isNext = from <= workspace.stampedTo;
  const stampedTo = isNext
    ? Math.max(workspace.stampedTo, from + envelopes.length)
    : workspace.stampedTo;
  assign(workspace, { stampedTo, writers });
}

/** Notes that the room has delivered edits, so that nobody has to remember who made them. */
export function confirmMakers(workspace: WorkspaceState, delivered: Operations): void {
  const confirmed = delivered.filter(({ opId }) => workspace.makers.has(opId));
  if (confirmed.length === 0) return;
  const makers = new Map(workspace.makers);
  for (const { opId } of confirmed) makers.delete(opId);
  assign(workspace, { makers });
}

/** Makes unsent operations of a member's changes, with clocks above everything in the log. */
export function appendChanges(
  workspace: WorkspaceState,
  changes: readonly Change[],
  actor: string,
): void {
  // The last operation of a merged log has the largest clock; scanning all would be the slowest part
  // of an edit.
  let latest = workspace.ops.slice(-1);
  const operations = changes.map((change) => {
    const operation = newOperation({ ...change, actor, log: latest });
    latest = [operation];
    return operation;
  });
  assign(workspace, { ops: workspace.ops.concat(operations.filter(validOperation)) });
}

/**
 * Appends an operation that the page makes by itself, with the lowest clock: whatever a member has
 * written into its record counts more, also what is still to be downloaded.
 */
export function appendQuietly(workspace: WorkspaceState, change: Change, actor: string): void {
  const operation = newOperation({ ...change, actor, log: null });
  assign(workspace, { ops: mergeOperationLogs(workspace.ops, [operation]) });
  const { userId } = workspace.signedIn ?? {};
  noteMakers(workspace, [operation], () => userId);
}

/** Dates the log's last operations, from an index on, which a member has made just now. */
export function dateNewEdits(workspace: WorkspaceState, from: number, time: number): Operations {
  const dated = dateEdits(workspace.ops.slice(from), time);
  assign(workspace, { ops: workspace.ops.slice(0, from).concat(dated) });
  return dated;
}

/**
 * Merges operations from the room or from this device's own storage. They replace transferred ones
 * with the same `opId`: a merge keeps the first copy, so a forged one would otherwise pass for the
 * room's from then on.
 */
export function mergeTrusted(workspace: WorkspaceState, operations: Operations): void {
  if (operations.length === 0) return;
  const confirmed = new Map(
    operations
      .filter(({ opId }) => workspace.transferred.has(opId))
      .map((operation) => [operation.opId, JSON.stringify(operation)]),
  );
  // An identical copy is kept, because removing an operation makes the log replay from the
  // beginning.
  const isForged = (operation: WorkspaceOperation): boolean =>
    confirmed.has(operation.opId) && confirmed.get(operation.opId) !== JSON.stringify(operation);
  const kept = confirmed.size === 0 ? workspace.ops : workspace.ops.filter((op) => !isForged(op));
  assign(workspace, {
    ops: mergeOperationLogs(kept, operations),
    transferred: new Set([...workspace.transferred].filter((opId) => !confirmed.has(opId))),
  });
}

/** Notes that the relay holds these operations. */
export function markSent(workspace: WorkspaceState, opIds: Iterable<string>): void {
  // Not copied: a download would copy up to 30,000 ids for each of its pages.
  const sent = workspace.sent as Set<string>;
  for (const opId of opIds) sent.add(opId);
}

/** The restored room still has what it delivers of the edits that were held back. */
function noteRestoredClock(workspace: WorkspaceState, delivered: Operations): void {
  const { restoredTo } = workspace;
  if (restoredTo === undefined) return;
  const held = new Set(heldForAnybody(workspace).flatMap(({ edits }) => edits.map(idOf)));
  const clocks = delivered.filter(({ opId }) => held.has(opId)).map(({ clock }) => clock);
  assign(workspace, { restoredTo: Math.max(restoredTo, ...clocks) });
}

/** What an edit still determines; null when later ones have overwritten all of it. */
function standingPart(
  workspace: WorkspaceState,
  edit: WorkspaceOperation,
): WorkspaceOperation | null {
  if (!edit.deleted) return withoutOverwritten(workspace, edit, workspace.signedIn?.userId ?? '');
  const history = historyOf(trustedOperations(workspace))(edit.entityType, edit.entityId);
  return history.at(-1)?.opId === edit.opId ? edit : null;
}

/** Replaces edits by those that the room holds under their ids, and makes them again as new ones. */
function giveWay(
  workspace: WorkspaceState,
  displaced: Operations,
  inRoom: ReadonlyMap<string, WorkspaceOperation>,
): void {
  const taken = byId(trustedOperations(workspace));
  const again = displaced.flatMap((edit) => {
    const [standing, rival] = [standingPart(workspace, edit), inRoom.get(edit.opId)];
    return (standing && rival && madeAgain(standing, rival, (id) => taken.has(id))) ?? [];
  });
  const ids = new Set(displaced.map(idOf));
  const ops = workspace.ops.filter(({ opId }) => !ids.has(opId));
  // Counts as a restart, so that no stored copy of the log passes for a current one.
  assign(workspace, { ops, restarts: workspace.restarts + 1 });
  mergeTrusted(workspace, [...inRoom.values(), ...again]);
  markReviewed(workspace, [...ids]);
}

/**
 * Held edits for which the room has others under their ids, made anew to go on waiting: what the room
 * has is no longer held.
 */
const heldAnew = (workspace: WorkspaceState, inRoom: ReadonlyMap<string, WorkspaceOperation>) =>
  heldForAnybody(workspace).map((held) => {
    const edits = held.edits.flatMap((edit) => {
      const rival = isDisplaced(edit, inRoom) && inRoom.get(edit.opId);
      return (rival && madeAgain(edit, rival, (id) => inRoom.has(id))) || [];
    });
    return holdEdits(edits, held);
  });

/** Takes in operations that the room holds. */
export function takeFromRoom(workspace: WorkspaceState, operations: Operations): void {
  const valid = operations.filter(validOperation);
  noteRestoredClock(workspace, valid);
  const inRoom = byId(valid);
  const { ops, transferred } = workspace;
  mergeTrusted(workspace, valid);
  const known = ops.length + valid.length - workspace.ops.length;
  const displaced = displacedEdits(ops, inRoom, known).filter(({ opId }) => !transferred.has(opId));
  if (displaced.length > 0) giveWay(workspace, displaced, inRoom);
  const stillHeld = heldAnew(workspace, inRoom);
  markSent(workspace, inRoom.keys());
  // A held edit turns up in the room when the relay stored it but its answer to the push was lost.
  showHeldEditsTo(workspace.keyEpochQuarantine?.userId ?? '', workspace, stillHeld);
}

/** Moves the cursor behind envelopes whose operations have been taken in; never backwards. */
export function advanceCursor(
  workspace: WorkspaceState,
  { cursor, lastIv }: Pick<WorkspaceState, 'cursor' | 'lastIv'>,
): void {
  const isFurther = cursor > workspace.cursor;
  if (isFurther || (cursor === workspace.cursor && workspace.lastIv === undefined)) {
    assign(workspace, { cursor, lastIv });
  }
}

/** Whether an edit deletes the sheet into which another one writes a cell. */
export const deletesSheetOf = (edit: WorkspaceOperation, cell: WorkspaceOperation): boolean =>
  edit.deleted === true &&
  edit.entityType === 'sheet' &&
  cell.entityType === 'cell' &&
  cell.patch?.sheetId === edit.entityId;

/**
 * Shows operations from the device channel until a pull confirms them; tells whether any was new. Where
 * the room has yet to confirm an edit of this device, they wait for the pull: it tells whether the two
 * were written at the same time.
 */
export function takeTransferred(workspace: WorkspaceState, operations: Operations): boolean {
  const { ops, makers } = workspace;
  const unconfirmed = makers.size > 0 ? ops.filter(({ opId }) => makers.has(opId)) : [];
  const meetsOwn = (operation: WorkspaceOperation): boolean =>
    unconfirmed.some(
      (own) =>
        (own.entityId === operation.entityId && own.entityType === operation.entityType) ||
        deletesSheetOf(own, operation) ||
        deletesSheetOf(operation, own),
    );
  return showForNow(
    workspace,
    operations.filter((operation) => !meetsOwn(operation)),
  );
}

function showForNow(workspace: WorkspaceState, operations: Operations): boolean {
  const news = new Map(operations.map((operation) => [operation.opId, operation]));
  for (const { opId } of workspace.ops) news.delete(opId);
  const arrived = [...news.values()];
  if (arrived.length === 0) return false;
  assign(workspace, {
    ops: mergeOperationLogs(workspace.ops, arrived),
    transferred: new Set([...workspace.transferred, ...news.keys()]),
  });
  return true;
}

/** What has been carried over and not been downloaded yet. */
export const stillCarried = ({ carried, sent }: WorkspaceState): Operations =>
  carried.length > 0 ? carried.filter(({ opId }) => !sent.has(opId)) : carried;

/** What the room had under the present key, and under earlier ones if that is still to be downloaded. */
export function operationsInRoom({ ops, sent, carried }: WorkspaceState): Operations {
  const inRoom = ops.filter(({ opId }) => sent.has(opId));
  return carried.length > 0 ? mergeOperationLogs(inRoom, carried) : inRoom;
}

/**
 * Carries over what the room had under the last key until it has been downloaded under the new one. The
 * device may lose its connection before that, and its member would find everything gone.
 */
export function carryOver(workspace: WorkspaceState, inRoom: Operations): void {
  if (inRoom.length === 0) return;
  const { carried } = workspace;
  assign(workspace, { carried: carried.length > 0 ? mergeOperationLogs(carried, inRoom) : inRoom });
  showForNow(
    workspace,
    inRoom.filter((operation) => !needsAuthor(operation)),
  );
}

/**
 * After the download, what the room no longer has counts as unsent: the node was restored from a backup
 * before the key changed, and this may be the last copy.
 */
export function giveBackWhatIsLost(workspace: WorkspaceState): void {
  const { carried, reviewedEdits = [] } = workspace;
  if (carried.length === 0) return;
  const lost = stillCarried(workspace);
  assign(workspace, { carried: [] });
  const held = heldForAnybody(workspace).flatMap(({ edits }) => edits.map(idOf));
  const settled = new Set([...held, ...reviewedEdits]);
  mergeTrusted(
    workspace,
    lost.filter(({ opId }) => !settled.has(opId)),
  );
}

/** Removes those of the given operations that still are only transferred. */
export function dropTransferred(workspace: WorkspaceState, opIds: ReadonlySet<string>): void {
  const { ops, transferred } = workspace;
  const remaining = new Set([...transferred].filter((opId) => !opIds.has(opId)));
  if (remaining.size === transferred.size) return;
  assign(workspace, {
    ops: ops.filter(({ opId }) => !transferred.has(opId) || remaining.has(opId)),
    transferred: remaining,
  });
}

/** The node has lost a part of the room: all that was sent counts as unsent, and pulls start at 0. */
export function forgetRoom(workspace: WorkspaceState): void {
  const { sent, signedIn } = workspace;
  const restarts = workspace.restarts + 1;
  // What others had sent from here no longer waits for them: any member gives it back.
  const makers = new Map(
    [...workspace.makers].filter(([id, maker]) => !sent.has(id) || maker === signedIn?.userId),
  );
  const fresh = { sent: new Set<string>(), cursor: 0, lastIv: undefined };
  assign(workspace, { ...fresh, makers, stamps: new Map(), stampedTo: 0, restarts });
}

/** Empties the log: the room was sealed anew under another key and is downloaded again. */
export function restartUnderKey(
  workspace: WorkspaceState,
  { secret, keyEpoch }: Pick<WorkspaceState, 'secret' | 'keyEpoch'>,
): void {
  forgetRoom(workspace);
  assign(workspace, { secret, keyEpoch, ops: [], transferred: new Set() });
}

function joinAuthors(workspace: WorkspaceState, copy: WorkspaceState): void {
  const stamps = workspace.stamps as Map<string, Stamp>;
  for (const [opId, stamp] of copy.stamps) if (!stamps.has(opId)) stamps.set(opId, stamp);
  // Whoever has sent an edit and no longer names its maker has got it back from the room.
  const isConfirmed = (id: string): boolean =>
    stamps.has(id) || [workspace, copy].some(({ sent, makers }) => sent.has(id) && !makers.has(id));
  const makers = new Map([...copy.makers, ...workspace.makers].filter(([id]) => !isConfirmed(id)));
  const stampedTo = Math.max(workspace.stampedTo, copy.stampedTo);
  const managers = workspace.managers.length > 0 ? workspace.managers : copy.managers;
  assign(workspace, { makers, stampedTo, managers });
}

/** Removes the edits that have given way to the room's in another copy, which has the room's. */
function dropDisplaced(workspace: WorkspaceState, copy: WorkspaceState): void {
  const known = new Set(workspace.reviewedEdits);
  const news = new Set(copy.reviewedEdits?.filter((opId) => !known.has(opId)));
  const displaced = new Set(news.size > 0 ? copy.ops.map(idOf).filter((id) => news.has(id)) : []);
  if (displaced.size === 0) return;
  assign(workspace, {
    ops: workspace.ops.filter(({ opId }) => !displaced.has(opId)),
    // The stamps name the writers of what was removed.
    stamps: new Map([...workspace.stamps].filter(([opId]) => !displaced.has(opId))),
  });
}

/**
 * Adds the log of another copy of the workspace under the same key, and which edits that copy knows to
 * have been reviewed.
 */
export function joinLog(workspace: WorkspaceState, copy: WorkspaceState): void {
  const settled = new Set([workspace, copy].flatMap(reviewedInLog));
  dropDisplaced(workspace, copy);
  if (workspace.transferred.size === 0 && copy.ops.length > 2 * workspace.ops.length) {
    // A merge reuses what it knows of its first log, so the longer log goes first. This saves time
    // when a large snapshot is joined to the few operations that local storage had room for.
    assign(workspace, { ops: mergeOperationLogs(copy.ops, workspace.ops) });
  } else {
    mergeTrusted(workspace, copy.ops);
  }
  markReviewed(workspace, copy.reviewedEdits ?? []);
  joinAuthors(workspace, copy);
  markSent(workspace, copy.sent);
  dropReviewed(workspace, settled);
  carryOver(workspace, copy.carried);
  advanceCursor(workspace, copy);
  const keyRestored = Math.max(workspace.keyRestored ?? 0, copy.keyRestored ?? 0) || undefined;
  const restoredTo = Math.max(workspace.restoredTo ?? 0, copy.restoredTo ?? 0) || undefined;
  assign(workspace, { keyRestored, restoredTo });
}

/**
 * Holds edits of a workspace back, each for the member who made it. Where nobody knows who did, it is
 * held for the given member.
 */
export function holdForMakers(
  { makers }: WorkspaceState,
  edits: Operations,
  held: Parameters<typeof holdEdits>[1],
): KeyEpochQuarantine[] {
  const makerOf = ({ opId }: WorkspaceOperation): string => makers.get(opId) ?? held.userId;
  return [...new Set(edits.map(makerOf))].flatMap(
    (userId) =>
      holdEdits(
        edits.filter((edit) => makerOf(edit) === userId),
        { ...held, userId },
      ) ?? [],
  );
}

/** Replaces what is held for the signed-in member. */
export function setQuarantine(workspace: WorkspaceState, held: KeyEpochQuarantine | null): void {
  assign(workspace, { keyEpochQuarantine: held });
}

/** Notes that held edits were reapplied or discarded. */
export function markReviewed(workspace: WorkspaceState, opIds: readonly string[]): void {
  assign(workspace, { reviewedEdits: [...new Set(opIds.concat(workspace.reviewedEdits ?? []))] });
}

/** The ids of reviewed edits in whose place the log has the room's. */
function reviewedInLog({ ops, reviewedEdits = [] }: WorkspaceState): string[] {
  const reviewed = new Set(reviewedEdits);
  return reviewed.size > 0 ? ops.map(idOf).filter((opId) => reviewed.has(opId)) : [];
}

/** Takes out what another copy has brought back of the reviewed edits. */
function dropReviewed(workspace: WorkspaceState, settled: ReadonlySet<string>): void {
  const reviewed = new Set(workspace.reviewedEdits);
  dropEdits(workspace, (opId) => reviewed.has(opId) && !settled.has(opId));
}

function dropEdits(workspace: WorkspaceState, isDropped: (opId: string) => boolean): void {
  const { ops, sent } = workspace;
  const kept = ops.filter(({ opId }) => sent.has(opId) || !isDropped(opId));
  // The same list stays in use where it can: a new one is replayed from the beginning.
  if (kept.length < ops.length) assign(workspace, { ops: kept });
}

/** Takes edits that were never sent out of the log, for good. */
export function dropUnsent(workspace: WorkspaceState, edits: Operations): void {
  const ids = new Set(edits.map(idOf));
  markReviewed(workspace, [...ids]);
  dropEdits(workspace, (opId) => ids.has(opId));
}

/**
 * Puts one member's held edits up for review and sets all others aside. `more` is held in addition.
 * Edits that have been reviewed, or that the room holds after all, are released.
 */
export function showHeldEditsTo(
  userId: string,
  workspace: WorkspaceState,
  more: readonly (KeyEpochQuarantine | null)[] = [],
): void {
  const reviewed = new Set(workspace.reviewedEdits);
  const byMember = groupByMember(
    [...heldForAnybody(workspace), ...more.filter((held) => held !== null)],
    (opId) => !reviewed.has(opId) && !workspace.sent.has(opId),
  );
  const keyEpochQuarantine = byMember.get(userId) ?? null;
  byMember.delete(userId);
  assign(workspace, { keyEpochQuarantine, setAsideEdits: [...byMember.values()] });
}
