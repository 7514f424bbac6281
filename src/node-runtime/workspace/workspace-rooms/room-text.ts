// A room held as the text of its own file. A page of envelopes is a slice of it, and more envelopes
// are written behind the last one; nothing that is stored already is parsed or written out again.

import { setImmediate } from 'node:timers/promises';
import { fieldsOf } from '../../../public/common/fields.js';
import type { Role } from '../../../public/common/roles.js';
import type { OperationEnvelope } from '../../common/envelopes.js';
import { SLICE_BYTES } from '../../common/large-files.js';

/** Marks the writer of an envelope as one whom the node itself has authenticated. */
export const RELAY_ORIGIN = 'authenticated-relay-v1';
/**
 * Marks an envelope that its sender did not make: a device gives back what a restored node has lost, or
 * what somebody else left in the same browser. It restores the data and confers no right.
 */
export const COPY_ORIGIN = 'relayed-copy-v1';

/** An envelope as a room keeps it; what a member's device sent also names who sent it and when. */
export interface StoredEnvelope extends OperationEnvelope {
  readonly verifiedWriterUserId?: string;
  /** The writer's role at that moment; a stamp from before it was noted has none. */
  readonly verifiedWriterRole?: Role;
  readonly writerIdentityOrigin?: string;
  readonly verifiedReceivedAt?: string;
}

/** One organization's encrypted log. */
export interface WorkspaceRoom {
  /** The proof of the organization key under which the room is sealed. */
  readonly proof: string;
  readonly messages: readonly StoredEnvelope[];
  /** The generation of the key, once it was replaced. */
  readonly encryptionKeyEpoch?: number;
}

export interface RoomText {
  readonly proof: string;
  /** The ids of all envelopes. */
  readonly ids: Set<string>;
  /** The file's text up to the last envelope, and some space behind it. */
  bytes: Buffer;
  /** Where the first envelope starts. */
  readonly start: number;
  /** Where each envelope ends; a comma stands between two. */
  readonly ends: number[];
  /** What follows the last envelope in the file: the end of the list and all other fields. */
  readonly closing: Buffer;
}

const OPENING = /^\{"proof":"([\w-]{43})","messages":\[/;
const LONGEST_OPENING = 80;
// The text between two envelopes. It can't occur inside a JSON string, where quotes are escaped.
const SEAM = '},{"id":"';
const LAST_END = '"}]';

const startOf = (room: RoomText, index: number): number =>
  index === 0 ? room.start : (room.ends[index - 1] ?? 0) + 1;

/** The text of the envelopes from one place up to another, with commas between them. */
export const envelopesText = (room: RoomText, from: number, to: number): Buffer =>
  room.bytes.subarray(startOf(room, from), from < to ? room.ends[to - 1] : startOf(room, from));

/**
 * Writes more envelopes behind the last one. The room itself is the same as before until `commit`,
 * so that it never shows what is not on disk yet.
 */
export function extendRoom(
  room: RoomText,
  added: readonly StoredEnvelope[],
): { readonly file: Buffer; readonly commit: () => void } {
  const texts = added.map((envelope) => JSON.stringify(envelope));
  let end = room.ends.at(-1) ?? room.start;
  const length = texts.reduce((sum, text) => sum + Buffer.byteLength(text) + 1, end);
  let { bytes } = room;
  if (bytes.length < length + room.closing.length) {
    bytes = Buffer.allocUnsafe(Math.ceil((length + room.closing.length) * 1.125));
    room.bytes.copy(bytes, 0, 0, end);
  }
  const ends: number[] = [];
  for (const text of texts) {
    if (end > room.start) end += bytes.write(',', end);
    end += bytes.write(text, end);
    ends.push(end);
  }
  room.closing.copy(bytes, end);
  return {
    file: bytes.subarray(0, end + room.closing.length),
    commit() {
      room.bytes = bytes;
      for (const end of ends) room.ends.push(end);
      for (const { id } of added) room.ids.add(id);
    },
  };
}

/** Writes a room out as its text. */
export function roomText({ proof, messages, ...others }: WorkspaceRoom): RoomText {
  const opening = Buffer.from(`{"proof":${JSON.stringify(proof)},"messages":[`);
  const fields = JSON.stringify(others).slice(1);
  const closing = Buffer.from(fields === '}' ? ']}' : `],${fields}`);
  const start = opening.length;
  const room = { proof, ids: new Set<string>(), bytes: opening, start, ends: [], closing };
  extendRoom(room, messages).commit();
  return room;
}

/** The whole file of a room. */
export const roomFile = (room: RoomText): Buffer => extendRoom(room, []).file;

const idOf = (envelope: unknown): string => {
  const { id } = fieldsOf(envelope);
  if (typeof id !== 'string') throw new Error('A stored envelope has no id');
  return id;
};

/**
 * Finds the envelopes of a file as the node writes it, and stops after each slice of them. Throws
 * when the file has another shape.
 */
function* indexFile(file: Buffer): Generator<void, RoomText> {
  const [opening, proof] = OPENING.exec(file.toString('latin1', 0, LONGEST_OPENING)) ?? [];
  if (opening === undefined || proof === undefined) throw new Error('Not written by the node');
  const start = opening.length;
  const ids = new Set<string>();
  const ends: number[] = [];
  let end = start;
  if (file.toString('latin1', start, start + 1) !== ']') {
    let pausedAt = start;
    for (let from = start; from !== 0; ) {
      const seam = file.indexOf(SEAM, from);
      end = seam === -1 ? file.indexOf(LAST_END, from) + 2 : seam + 1;
      ids.add(idOf(JSON.parse(file.toString('utf8', from, end))));
      ends.push(end);
      from = seam === -1 ? 0 : seam + 2;
      if (end - pausedAt < SLICE_BYTES) continue;
      pausedAt = end;
      yield;
    }
  }
  const closing = Buffer.from(file.subarray(end));
  JSON.parse(opening + closing.toString('utf8'));
  return { proof, ids, bytes: file, start, ends, closing };
}

function* readFile(file: Buffer): Generator<void, RoomText> {
  try {
    return yield* indexFile(file);
  } catch {
    // Another program may have written the same fields in another order or with spaces.
    const room = fieldsOf(JSON.parse(file.toString('utf8')));
    if (typeof room.proof !== 'string' || !Array.isArray(room.messages)) {
      throw new Error('A room file without a proof or a list of envelopes');
    }
    for (const envelope of room.messages) idOf(envelope);
    return roomText(room as unknown as WorkspaceRoom);
  }
}

/** Reads a room's file at once; throws when it is damaged. */
export function parseRoomFile(file: Buffer): RoomText {
  const reading = readFile(file);
  let step = reading.next();
  while (!step.done) step = reading.next();
  return step.value;
}

/** The same for a node that serves others meanwhile: a full room takes a tenth of a second. */
export async function parseRoomFileInSlices(file: Buffer): Promise<RoomText> {
  const reading = readFile(file);
  let step = reading.next();
  while (!step.done) {
    await setImmediate();
    step = reading.next();
  }
  return step.value;
}

/** A room's values, made anew for each caller. */
export function parseRoom(room: RoomText): WorkspaceRoom {
  const empty = room.bytes.toString('utf8', 0, room.start) + room.closing.toString('utf8');
  const messages = room.ends.map(
    (end, index) =>
      JSON.parse(room.bytes.toString('utf8', startOf(room, index), end)) as StoredEnvelope,
  );
  return { ...(JSON.parse(empty) as WorkspaceRoom), messages };
}
