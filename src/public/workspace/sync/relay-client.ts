// How a device talks to the relay of one organization: what it sends fits the relay's limits, and
// what it gets is checked before anything is done with it.

import { canBeWritten, fieldsOf } from '../../common/fields.js';
import type { WorkspaceOperation } from '../../log/core.js';
import {
  decryptOperation,
  encryptOperation,
  type OperationEnvelope,
  type WorkspaceKey,
} from '../../log/crypto.js';
import { readReply } from '../../ui/node-calls.js';

const MOST_BATCH_ENVELOPES = 40;
const LONGEST_DATA = 50_000;
/** The node reads 262144 bytes; ids may have characters that take more than one. */
const LONGEST_BATCH = 254_000;
const LONGEST_WAIT = 60_000;

/** One request without caching; fails with the node's own text. */
export async function requestJson(url: string, options: RequestInit): Promise<unknown> {
  const signal = AbortSignal.timeout(LONGEST_WAIT);
  return readReply(await fetch(url, { signal, ...options, cache: 'no-store' }), 'Network error');
}

export interface Batch {
  readonly envelopes: readonly OperationEnvelope[];
  /** The ids of operations that no request can carry. */
  readonly tooLong: readonly string[];
}

/** Seals the first operations of a list, as many as one push may hold. */
export async function sealBatch(
  operations: readonly WorkspaceOperation[],
  key: WorkspaceKey,
): Promise<Batch> {
  const sealed = await Promise.all(
    operations.slice(0, MOST_BATCH_ENVELOPES).map((operation) => encryptOperation(operation, key)),
  );
  const envelopes: OperationEnvelope[] = [];
  const tooLong: string[] = [];
  let length = 0;
  for (const envelope of sealed) {
    if (envelope.data.length > LONGEST_DATA) {
      tooLong.push(envelope.id);
      continue;
    }
    length += JSON.stringify(envelope).length + 1;
    if (length > LONGEST_BATCH) break;
    envelopes.push(envelope);
  }
  return { envelopes, tooLong };
}

/**
 * Opens envelopes together; one that can't be opened makes all of them fail. An operation that this
 * device could never save again is left out, as an invalid one is when logs are merged.
 */
export async function openEnvelopes(
  envelopes: readonly OperationEnvelope[],
  key: WorkspaceKey,
): Promise<WorkspaceOperation[]> {
  try {
    const opened = envelopes.map((envelope) => decryptOperation(envelope, key));
    return (await Promise.all(opened)).filter((operation) => canBeWritten(operation));
  } catch {
    throw new Error('Encrypted change could not be verified');
  }
}

/** Fails unless the relay itself says that it took the envelopes: until then they count as unsent. */
export function requireAccepted(reply: unknown): void {
  if (!Number.isSafeInteger(fieldsOf(reply).accepted)) throw new Error('Relay unavailable');
}

export interface Pulled {
  readonly messages: readonly OperationEnvelope[];
  /** Where the next pull starts. */
  readonly cursor: number;
  /** How many envelopes the room holds. */
  readonly total: number;
}

export function readPulled(reply: unknown): Pulled {
  const { messages, cursor, total = 0 } = fieldsOf(reply);
  if (!Array.isArray(messages) || !Number.isSafeInteger(cursor) || !Number.isSafeInteger(total)) {
    throw new Error('Relay unavailable');
  }
  return { messages, cursor: cursor as number, total: total as number };
}
