// Who did what to which record. Each entry's hash covers the hash before it, so an entry cannot be
// changed or taken from the middle unnoticed.

import { fieldsOf } from '../../../public/common/fields.js';
import { sameSecret } from '../../common/digests.js';
import { rememberFile } from '../../common/files.js';
import { type GrowingList, growingList } from '../../common/growing-list.js';
import { refusal } from '../../common/refusal.js';
import { macOf } from './master-key.js';

const FIRST_LINK = 'genesis';
const OPENING = Buffer.from('[');
const CLOSING = Buffer.from(']');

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

interface Chain {
  readonly entries: GrowingList;
  readonly lastHash: string;
}

function verifiedChain(master: Buffer, text: string): Chain {
  const entries: unknown = JSON.parse(text);
  if (!Array.isArray(entries)) throw new Error('The vault’s audit file holds no list');
  let lastHash = FIRST_LINK;
  for (const entry of entries) {
    const { hash, ...fields } = fieldsOf(entry);
    const expected = macOf(master, fields);
    if (fields.prev !== lastHash || !sameSecret(hash, expected)) {
      throw refusal(500, 'Private vault audit chain integrity failure');
    }
    lastHash = expected;
  }
  return { entries: growingList(entries), lastHash };
}

export interface AuditList {
  /** Fails while the chain is broken. */
  append(event: VaultEvent): Promise<void>;
  /** The approximate memory that the list takes. */
  bytes(): number;
}

export function openAuditList(path: string, master: Buffer): AuditList {
  const file = rememberFile(path, (text) => verifiedChain(master, text));

  async function append({ at, actorId, action, recordId }: VaultEvent): Promise<void> {
    const chain = (await file.read()) ?? { entries: growingList(), lastHash: FIRST_LINK };
    const fields = { at, actorId, action, recordId, prev: chain.lastHash };
    const hash = macOf(master, fields);
    const entries = chain.entries.with({ ...fields, hash });
    await file.replace([OPENING, entries.text, CLOSING], { entries, lastHash: hash });
  }

  return { append, bytes: () => file.held()?.entries.text.length ?? 0 };
}
