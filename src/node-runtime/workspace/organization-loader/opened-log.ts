// A room's envelopes, opened once and added to as the room grows.

import { setImmediate } from 'node:timers/promises';
import { canBeWritten, fieldsOf, textOrEmpty } from '../../../public/common/fields.js';
import { deepFreeze } from '../../../public/common/frozen.js';
import { is } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import {
  type EntityType,
  historyOf,
  type OperationLog,
  type WorkspaceOperation,
} from '../../../public/log/core.js';
import { isMerge } from '../../../public/log/versions/edit-ids.js';
import { openEnvelope } from '../../common/envelopes.js';
import type { ReadableRoom } from '../workspace-rooms.js';
import { traceMerges } from './merged-versions.js';

/** Others are served after so many operations. */
const REPLAYED_AT_ONCE = 1000;

const Envelope = is.object({
  id: is.text({ min: 1 }),
  iv: is.text({ min: 1 }),
  data: is.text({ min: 1 }),
});

/** What an envelope says about its writer, unchecked; a missing field is the empty text. */
export interface WriterStamp {
  readonly userId: string;
  readonly origin: string;
  readonly role: string;
  readonly receivedAt: string;
}

interface OpenedEnvelope {
  readonly place: number;
  /** The node's own envelopes have none. */
  readonly stamp: WriterStamp | undefined;
}

export interface OpenedLog {
  readonly lineage: symbol;
  /** How many of the room's envelopes it has taken in. */
  readonly total: number;
  readonly ops: OperationLog;
  /** This and the next are shared with the longer logs that are made from this one. */
  readonly envelopes: Map<string, OpenedEnvelope>;
  /** By the id of an edit that merges versions: the ids of the edits in which people wrote them. */
  readonly merged: Map<string, readonly string[]>;
  /** The size of the envelopes, as a measure of the memory that the log holds. */
  readonly bytes: number;
}

export function envelopeOf(log: OpenedLog, opId: string): OpenedEnvelope | undefined {
  const envelope = log.envelopes.get(opId);
  return envelope && envelope.place < log.total ? envelope : undefined;
}

function readStamp(envelope: unknown, operation: WorkspaceOperation): WriterStamp | undefined {
  const { verifiedWriterUserId, verifiedWriterRole, writerIdentityOrigin, verifiedReceivedAt } =
    fieldsOf(envelope);
  // Whoever has sent a merge didn't write it, so nothing may rest on them.
  if (isMerge(operation)) {
    return { userId: '', origin: '', role: '', receivedAt: textOrEmpty(verifiedReceivedAt) };
  }
  if (verifiedWriterUserId === undefined && writerIdentityOrigin === undefined) return undefined;
  return {
    userId: textOf(verifiedWriterUserId),
    origin: textOf(writerIdentityOrigin),
    role: textOf(verifiedWriterRole),
    receivedAt: textOrEmpty(verifiedReceivedAt),
  };
}

/** The operation in a stored envelope, of which only the id is checked; throws when it is damaged. */
export function openStored(key: Buffer, envelope: unknown): unknown {
  if (!Envelope(envelope)) throw new Error('Invalid envelope');
  const operation: unknown = JSON.parse(openEnvelope(key, envelope));
  if (fieldsOf(operation).opId !== envelope.id) {
    throw new Error('Authenticated operation ID mismatch');
  }
  return operation;
}

/**
 * The room's log, or its operations on records of some types. Of one that was opened earlier, only what
 * the room has gained is opened. It fails at the first damaged envelope.
 */
export async function openLog(
  room: ReadableRoom,
  key: Buffer,
  options: {
    readonly earlier?: OpenedLog | undefined;
    readonly types?: ReadonlySet<EntityType> | undefined;
    /** Told which envelope is damaged, counted from 1. */
    readonly onDamage: (place: number) => void;
  },
): Promise<OpenedLog> {
  const { lineage, total } = room;
  const { earlier, types, onDamage } = options;
  const known = earlier?.lineage === lineage ? earlier : undefined;
  if (known?.total === total) return known;
  const ops = [...(known?.ops ?? [])];
  const envelopes: OpenedLog['envelopes'] = known?.envelopes ?? new Map();
  const merged: OpenedLog['merged'] = known?.merged ?? new Map();
  let bytes = known?.bytes ?? 0;
  let place = known?.total ?? 0;
  function openOrTell(envelope: unknown): unknown {
    try {
      return openStored(key, envelope);
    } catch (error) {
      onDamage(place + 1);
      throw error;
    }
  }
  while (place < total) {
    const slice = await room.nextEnvelopes(place);
    const opsBefore = ops.length;
    for (const envelope of slice.envelopes) {
      const operation = openOrTell(envelope);
      const { opId, entityType } = fieldsOf(operation);
      if (!types || types.has(entityType as EntityType)) {
        const id = textOf(opId);
        // One that is no valid operation keeps its place in the list; whoever replays the log leaves it
        // out. So does one that is nested too deeply to be walked through, which the pages drop as well.
        const kept = (canBeWritten(operation) ? operation : { opId: id }) as WorkspaceOperation;
        ops.push(deepFreeze(kept));
        // Of several copies of an operation the first one counts, so its writer does too.
        if (!envelopes.has(id)) envelopes.set(id, { place, stamp: readStamp(envelope, kept) });
      }
      place += 1;
    }
    bytes += (slice.bytes * (ops.length - opsBefore)) / slice.envelopes.length;
    if (place < total) await setImmediate();
  }
  // Whoever asks first for a record has the whole log replayed, and nobody else is served meanwhile.
  for (let end = known?.ops.length ?? 0; (end += REPLAYED_AT_ONCE) < ops.length; ) {
    historyOf(ops.slice(0, end));
    await setImmediate();
  }
  Object.freeze(ops);
  await traceMerges(ops, ops.slice(known?.ops.length ?? 0), merged);
  return { lineage, total, ops, envelopes, merged, bytes };
}
