// Who did what to which record. Each entry's hash covers the hash before it, so an entry cannot be
// changed or taken from the middle unnoticed.

import { fieldsOf } from '../../../public/common/fields.js';
import { sameSecret } from '../../common/digests.js';
import { addPath, readBytesFile } from '../../common/files.js';
import { closeList, untilClosed } from '../../common/growing-file.js';
import { growingList, readList } from '../../common/growing-list.js';
import { readInTurn } from '../../common/large-files.js';
import { refusal } from '../../common/refusal.js';
import { rememberLoaded } from '../../common/remembered-file.js';
import { macOf } from './master-key.js';

const FIRST_LINK = 'genesis';
const OPENING = Buffer.from('[');
const CLOSING = Buffer.from(']');
/** What stands in place of the closing bracket in a copy of the growing file. */
const NEXT_ENTRY = /(?<=\}),$/;

export interface VaultEvent {
  readonly at: string;
  readonly actorId: string;
  readonly action:
    | 'create'
    | 'read'
    | 'rekey-update'
    | 'grant-rotated-keys'
    | 'revoke-rotated-keys';
  readonly recordId: string;
}

/** Follows the chain from its beginning; `verify` throws at an entry that doesn't fit the one before it. */
function followChain(master: Buffer) {
  let lastHash = FIRST_LINK;
  return {
    lastHash: (): string => lastHash,
    verify(entry: unknown): void {
      const { hash, ...fields } = fieldsOf(entry);
      const expected = macOf(master, fields);
      if (fields.prev !== lastHash || !sameSecret(hash, expected)) {
        throw refusal(500, 'Private vault audit chain integrity failure');
      }
      lastHash = expected;
    },
  };
}

/** Somebody may have brought the file into another form, such as one entry on each line. */
function verifiedAtOnce(master: Buffer, text: string) {
  const entries: unknown = JSON.parse(text);
  if (!Array.isArray(entries)) throw new Error('The vault’s audit file holds no list');
  const chain = followChain(master);
  entries.forEach(chain.verify);
  return { entries: growingList(entries), lastHash: chain.lastHash() };
}

async function verifiedChain(master: Buffer, file: Buffer) {
  const end = file.length - CLOSING.length;
  const isAsWritten = file.indexOf(OPENING) === 0 && file.lastIndexOf(CLOSING) === end;
  const chain = followChain(master);
  const entries =
    isAsWritten &&
    (await readList(file.subarray(OPENING.length, end), 'at', (entry) => {
      chain.verify(entry);
      return true;
    }));
  return entries
    ? { entries, lastHash: chain.lastHash() }
    : verifiedAtOnce(master, untilClosed(file).toString('utf8'));
}

async function load(path: string, master: Buffer) {
  const file = await readBytesFile(path);
  try {
    return file && (await verifiedChain(master, closeList(file, NEXT_ENTRY, CLOSING)));
  } catch (error) {
    addPath(error, path);
    throw error;
  }
}

export function openAuditList(path: string, master: Buffer) {
  const file = rememberLoaded(path, () => readInTurn(path, () => load(path, master)));

  /** Fails while the chain is broken. */
  async function append({ at, actorId, action, recordId }: VaultEvent): Promise<void> {
    const chain = (await file.read()) ?? { entries: growingList(), lastHash: FIRST_LINK };
    const fields = { at, actorId, action, recordId, prev: chain.lastHash };
    const hash = macOf(master, fields);
    const entries = chain.entries.with({ ...fields, hash });
    const same = OPENING.length + chain.entries.text.length;
    await file.replace([OPENING, entries.text, CLOSING], { entries, lastHash: hash }, same);
  }

  return {
    append,
    /** The approximate memory that the list takes. */
    bytes: () => file.held()?.entries.text.length ?? 0,
  };
}
