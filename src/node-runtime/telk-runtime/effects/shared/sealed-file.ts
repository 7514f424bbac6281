// Seals and opens the files of the sealed stores, and says where they lie.

import { type Fields, fieldsOf } from '../../../../public/common/fields.js';
import { isSha256Hex } from '../../../../public/common/identifiers.js';
import { parseJson } from '../../../../public/common/text.js';
import { sha256Hex } from '../../../common/digests.js';
import { seal, unseal } from '../../../common/envelopes.js';
import { OWNER_FOLDER } from '../../../common/files.js';
import { isLedger, type SealedStore } from './sealed-stores.js';

export const SEALED_ENDING = '.enc.json';

/** Whose file it is. A ledger has no task. */
export interface Place {
  readonly organizationId: string;
  readonly graphTaskId?: string;
}

export const taskFolder = ({ folder }: SealedStore, organizationId: string): string =>
  `${OWNER_FOLDER}/${folder}/${organizationId}`;

/** Below the data root. The caller has made sure that the ids are UUIDs. */
export const sealedPath = (store: SealedStore, { organizationId, graphTaskId }: Place): string =>
  isLedger(store)
    ? `${OWNER_FOLDER}/${store.folder}/${organizationId}${SEALED_ENDING}`
    : `${taskFolder(store, organizationId)}/${graphTaskId}${SEALED_ENDING}`;

/** The file of a plaintext. It keeps the given fields, but for those of its encryption. */
export function sealFile(
  store: SealedStore,
  key: Uint8Array,
  plain: string | Uint8Array,
  fields: object,
): Fields {
  const { iv, data } = seal(key, plain);
  return {
    ...Object.fromEntries(store.fields.map((name) => [name, undefined])),
    ...fields,
    schema: store.schema,
    iv: iv.toString('base64url'),
    data: data.toString('base64url'),
    ...(store.fields.includes('ciphertextSha256') && { ciphertextSha256: sha256Hex(data) }),
    ...(!isLedger(store) && { [store.contentDigest]: sha256Hex(plain) }),
  };
}

/** A caller's own words for each stage at which a file can fail to open. */
export interface Wording {
  readonly refuse: (text: string) => Error;
  readonly identity: string;
  /** This and the next are `identity` unless given. */
  readonly metadata?: string;
  readonly ciphertext?: string;
  /** Without it the failure has no status, and no caller learns more of it. */
  readonly authentication?: string;
  /** For a plaintext that is no JSON or has another digest; `content` unless given. */
  readonly plaintext?: string;
  readonly content: string;
}

/**
 * The base64 decoder skips characters that it does not know, so a changed text could give the same
 * bytes.
 */
function exactBytes(text: string): Buffer {
  const bytes = Buffer.from(text, 'base64url');
  return bytes.toString('base64url') === text ? bytes : Buffer.alloc(0);
}

function recordsOf(store: SealedStore, content: unknown): readonly Fields[] | null {
  if (!isLedger(store)) return [fieldsOf(content)];
  return Array.isArray(content) && content.length <= store.mostRecords
    ? content.map(fieldsOf)
    : null;
}

/** The plaintext of a parsed file and its records, of which a task's file has one. */
export function openFile(
  store: SealedStore,
  key: Uint8Array,
  { organizationId, graphTaskId }: Place,
  file: Fields,
  wording: Wording,
): { readonly plain: Buffer; readonly records: readonly Fields[] } {
  const { refuse, identity, authentication } = wording;
  const { iv, data, ciphertextSha256 } = file;
  const digests = store.fields.filter((name) => name.endsWith('Sha256'));
  if (
    file.schema !== store.schema ||
    file.organizationId !== organizationId ||
    file.graphTaskId !== graphTaskId ||
    typeof iv !== 'string' ||
    typeof data !== 'string' ||
    !digests.every((name) => isSha256Hex(file[name]))
  ) {
    throw refuse(identity);
  }
  if (store.hasSoundMetadata?.(file) === false) throw refuse(wording.metadata ?? identity);

  const ciphertext = exactBytes(data);
  if (digests.includes('ciphertextSha256') && sha256Hex(ciphertext) !== ciphertextSha256) {
    throw refuse(wording.ciphertext ?? identity);
  }
  let plain: Buffer;
  try {
    plain = unseal(key, exactBytes(iv), ciphertext);
  } catch (error) {
    throw authentication ? refuse(authentication) : error;
  }

  const content = parseJson(plain.toString('utf8'));
  if (
    content === undefined ||
    (!isLedger(store) && sha256Hex(plain) !== file[store.contentDigest])
  ) {
    throw refuse(wording.plaintext ?? wording.content);
  }
  const records = recordsOf(store, content);
  if (!records?.every((record) => store.isSound?.(record, file) ?? true)) {
    throw refuse(wording.content);
  }
  return { plain, records };
}
