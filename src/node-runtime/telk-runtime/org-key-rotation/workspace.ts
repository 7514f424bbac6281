// The organization's log and its documents. Each function opens all of a store, checks it, seals the
// same content under the new key and puts both aside. Whatever is not as expected ends the rotation
// before any file changes.

import { join } from 'node:path';
import { type Fields, fieldsOf } from '../../../public/common/fields.js';
import { isSha256Hex, isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { sha256Hex } from '../../common/digests.js';
import { roomProof } from '../../common/envelopes.js';
import { namesIn, readBytesFile } from '../../common/files.js';
import { refused } from '../../workspace/key-rotation/refused.js';
import {
  DELEGATION_BACKUP,
  readRoomFile,
  WORKLOG_BACKUP,
  type WorkspaceRoom,
  writeRoomFile,
} from '../../workspace/workspace-rooms.js';
import {
  bytesOf,
  compact,
  open,
  openIfOwn,
  parsed,
  type Rekeying,
  readListed,
  sealAnew,
  workOn,
} from './sealing.js';

function readRoom(bytes: Buffer): WorkspaceRoom {
  try {
    return readRoomFile(bytes);
  } catch (error) {
    if (error instanceof SyntaxError) throw error;
    throw refused('workspace proof or room integrity mismatch');
  }
}

async function stageRoom(rekeying: Rekeying, path: string, prior: Buffer, room: WorkspaceRoom) {
  const { newKey, keyEpoch, stageFile } = rekeying;
  const messages = room.messages.map((envelope) => {
    const plain = open(rekeying, envelope.iv, bytesOf(envelope.data));
    if (fieldsOf(parsed(plain)).opId !== envelope.id) {
      throw refused('workspace authenticated operation mismatch');
    }
    const { iv, data } = sealAnew(rekeying, plain);
    return { ...envelope, iv, data: data.toString('base64url') };
  });
  const next = { ...room, proof: roomProof(newKey), messages, encryptionKeyEpoch: keyEpoch };
  await stageFile(path, prior, writeRoomFile(next));
}

/** The encrypted log; completes with the number of its operations. */
export async function rekeyRoom(rekeying: Rekeying): Promise<number> {
  const { root, organizationId, oldKey } = rekeying;
  const path = `${organizationId}.json`;
  const prior = await readBytesFile(join(root, path));
  if (!prior) return 0;
  return workOn(path, async () => {
    const room = readRoom(prior);
    if (room.proof !== roomProof(oldKey)) {
      throw refused('workspace proof or room integrity mismatch');
    }
    await stageRoom(rekeying, path, prior, room);
    return room.messages.length;
  });
}

/** The earlier logs that the worker's command line and the training delegation have kept beside the room. */
export async function rekeyRoomBackups(rekeying: Rekeying): Promise<void> {
  const { root, organizationId, oldKey } = rekeying;
  const kinds = [WORKLOG_BACKUP, DELEGATION_BACKUP];
  for (const path of await namesIn(root)) {
    if (!kinds.some((kind) => path.startsWith(`${organizationId}.json${kind}`))) continue;
    await workOn(path, async () => {
      const prior = await readListed(root, path);
      const room = readRoom(prior);
      // A backup under a still earlier key can't be opened here, and must not prevent the member's
      // removal.
      if (room.proof === roomProof(oldKey)) await stageRoom(rekeying, path, prior, room);
    });
  }
}

/** One document; completes with its index entry, which stays the same when nothing was sealed. */
async function rekeyDocument(rekeying: Rekeying, path: string, entry: Fields): Promise<Fields> {
  const file = await readListed(rekeying.root, path);
  if (sha256Hex(file) !== entry.sha256) throw refused('controlled document digest mismatch');
  const plain = openIfOwn(rekeying, entry.iv, file);
  // A device once uploaded these very bytes under some other key, so nobody could open them before
  // either. They must not prevent a member's removal, least of all that of the member who sent
  // them.
  if (!plain) return entry;
  const { iv, data } = sealAnew(rekeying, plain);
  await rekeying.stageFile(path, file, data);
  const encryptionKeyEpoch = rekeying.keyEpoch;
  return { ...entry, iv, sha256: sha256Hex(data), size: data.length, encryptionKeyEpoch };
}

/** The documents and their index; completes with the number of documents that were sealed again. */
export async function rekeyDocuments(rekeying: Rekeying): Promise<number> {
  const { root, organizationId, stageFile } = rekeying;
  const folder = `documents/${organizationId}`;
  const index = `${folder}/index.json`;
  const prior = await readBytesFile(join(root, index));
  if (!prior) return 0;
  const entries = parsed(prior);
  if (!Array.isArray(entries)) throw refused('unsupported controlled document index');

  const names = new Set<string>();
  const next: Fields[] = [];
  let count = 0;
  for (const entry of entries.map(fieldsOf)) {
    const { id, encrypted, iv, sha256 } = entry;
    if (
      !isUuidInAnyCase(id) ||
      encrypted !== true ||
      typeof iv !== 'string' ||
      !isSha256Hex(sha256)
    ) {
      throw refused('unsupported or unverified controlled document');
    }
    const name = `${id}.wvn`;
    const path = `${folder}/${name}`;
    const rekeyed = await workOn(path, () => rekeyDocument(rekeying, path, entry));
    if (rekeyed !== entry) count += 1;
    next.push(rekeyed);
    names.add(name);
  }
  for (const name of await namesIn(join(root, folder))) {
    if (name.endsWith('.wvn') && !names.has(name)) {
      throw refused(`orphan encrypted archive requires owner reconciliation: ${name}`);
    }
  }
  await stageFile(index, prior, compact(next));
  return count;
}
