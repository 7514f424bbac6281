// Keeps each batch's release for good, in one sealed file that is never replaced. The file appears
// whole and at most once, also across processes, so it is the only lock there is.
//
//   "WVN-PROD-RELEASE-V1\n" | nonce (12) | tag (16) | ciphertext

import { readFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { areFunctions, is } from '../../../public/common/shapes.js';
import { sha256Hex } from '../../common/digests.js';
import { seal, TAG_BYTES, unseal } from '../../common/envelopes.js';
import { hasErrorCode, makePrivateFolder, publishFile } from '../../common/files.js';
import { demand, refusal } from '../../common/refusal.js';
import { type BatchIds, digestOf, ProductionReleaseRecord } from './production-records.js';

const MAGIC = Buffer.from('WVN-PROD-RELEASE-V1\n');
const TAG_START = MAGIC.length + 12;
const CIPHERTEXT_START = TAG_START + TAG_BYTES;
const SHORTEST_FILE = CIPHERTEXT_START + 50;
const KEY_BYTES = 32;
const KEY_SCOPE = 'manufacturing.release.journal';

type Place = Omit<BatchIds, 'productId'>;

/** In lower case: another spelling of an id would be another file, and so a second release. */
const placeOf = ({ organizationId, batchId }: Place): Place => ({
  organizationId: organizationId.toLowerCase(),
  batchId: batchId.toLowerCase(),
});

const acceptedRecord = (record: unknown): ProductionReleaseRecord =>
  demand(
    ProductionReleaseRecord,
    record,
    400,
    'Malformed or unapproved production release receipt',
  );

/** Authenticated with the record, so a file copied to another batch's name doesn't open. */
const bindingOf = ({ organizationId, batchId }: Place): Buffer =>
  Buffer.from(`${organizationId}:${batchId}`);

function sealRelease(key: Uint8Array, record: ProductionReleaseRecord): Buffer {
  const { iv, data } = seal(key, JSON.stringify(record), bindingOf(placeOf(record)));
  return Buffer.concat([MAGIC, iv, data.subarray(-TAG_BYTES), data.subarray(0, -TAG_BYTES)]);
}

function openRelease(key: Uint8Array, place: Place, file: Buffer) {
  if (file.length < SHORTEST_FILE || !MAGIC.equals(file.subarray(0, MAGIC.length))) {
    throw refusal(500, 'Production release journal format or size invalid');
  }
  const nonce = file.subarray(MAGIC.length, TAG_START);
  const tag = file.subarray(TAG_START, CIPHERTEXT_START);
  let stored: unknown;
  try {
    const data = Buffer.concat([file.subarray(CIPHERTEXT_START), tag]);
    stored = JSON.parse(unseal(key, nonce, data, bindingOf(place)).toString('utf8'));
  } catch {
    throw refusal(500, 'Production release journal authentication failed');
  }
  const record = acceptedRecord(stored);
  if (!bindingOf(placeOf(record)).equals(bindingOf(place))) {
    throw refusal(500, 'Production release journal organization/batch mismatch');
  }
  return { record, encryptedSha256: sha256Hex(file), receiptId: digestOf(record) };
}

export function createProductionReleaseLedger({
  storageRoot,
  getTrustedJournalKey,
}: {
  readonly storageRoot: string;
  readonly getTrustedJournalKey: (asked: {
    readonly organizationId: string;
    readonly scope: typeof KEY_SCOPE;
  }) => Promise<unknown>;
}) {
  if (!is.text({ pattern: /\S/ })(storageRoot) || !areFunctions(getTrustedJournalKey)) {
    throw refusal(403, 'Trusted private journal location and organization key provider required');
  }
  const folder = resolve(storageRoot, 'telk-production-releases');
  const pathOf = ({ organizationId, batchId }: Place): string =>
    resolve(folder, organizationId, `${batchId}.sealed`);

  async function keyOf(organizationId: string): Promise<Uint8Array> {
    const key = await getTrustedJournalKey({ organizationId, scope: KEY_SCOPE });
    if (key instanceof Uint8Array && key.length === KEY_BYTES) return key;
    throw refusal(403, 'Trusted organization release key is missing');
  }

  /** The first release of a batch stands. The same one again is a replay, any other a conflict. */
  async function persistProductionRelease(given: unknown) {
    const record = acceptedRecord(given);
    const place = placeOf(record);
    const key = await keyOf(place.organizationId);
    const path = pathOf(place);
    await makePrivateFolder(dirname(path));
    let replayed = false;
    try {
      await publishFile(path, sealRelease(key, record));
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error;
      replayed = true;
    }
    const stored = openRelease(key, place, await readFile(path));
    const { evidenceSha256, approvedBy, productId, batchId } = stored.record;
    if (
      evidenceSha256 !== record.evidenceSha256 ||
      approvedBy !== record.approvedBy ||
      productId !== record.productId
    ) {
      throw refusal(409, 'Attempted overwrite or duplicate conflicting batch release');
    }
    const { receiptId, encryptedSha256 } = stored;
    return { saved: true, batchId, evidenceSha256, receiptId, replayed, encryptedSha256 } as const;
  }

  async function read(organizationId: unknown, batchId: unknown) {
    if (!isUuidInAnyCase(organizationId) || !isUuidInAnyCase(batchId)) {
      throw refusal(400, 'Invalid production release lookup');
    }
    const place = placeOf({ organizationId, batchId });
    const file = await readFile(pathOf(place));
    return openRelease(await keyOf(place.organizationId), place, file);
  }

  return { persistProductionRelease, read };
}
