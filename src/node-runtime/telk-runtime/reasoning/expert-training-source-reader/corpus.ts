// The files of the public corpus, each checked against the master manifest before it is believed.

import { readFile, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { fieldsOf } from '../../../../public/common/fields.js';
import { is } from '../../../../public/common/shapes.js';
import { sha256Hex } from '../../../common/digests.js';
import { type Refusal, refusal } from '../../../common/refusal.js';

const MANIFEST = '00_ADMIN/MASTER_TRAINING_LIBRARY_SHA256_20261120.json';

export const corpusRefusal = (message: string, status = 409): Refusal =>
  refusal(status, `VESK_PUBLIC_TRAINING: ${message}`);

const isManifest = is.object({
  schema: is.oneOf('wovent.telk.training-library-comprehensive-integrity.v1'),
  sourceRootCoversOnlyPublicOccupationalAndTrainingData: is.oneOf(true),
  manifestRecords: is.list(is.anything, { min: 500 }),
  createdAt: is.anything,
});

function liesInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '' && way.split(sep)[0] !== '..' && !isAbsolute(way);
}

/** Reads the manifest anew, so that a newly published corpus is used at once. */
export async function openCorpus(root: string, maxFileBytes: number) {
  const manifest: unknown = JSON.parse(await readFile(join(root, MANIFEST), 'utf8'));
  if (!isManifest(manifest)) {
    throw corpusRefusal('trusted public training manifest is unavailable or invalid');
  }
  const records = new Map(manifest.manifestRecords.map((entry) => [fieldsOf(entry).path, entry]));
  const isRecord = is.object({
    bytes: is.integer({ min: 0, max: maxFileBytes }),
    sha256: is.digest,
  });

  async function verifiedFile(path: string) {
    if (/[\\\0]|(?:^|\/)\.\.?(?:\/|$)/.test(path)) {
      throw corpusRefusal('training source path is invalid');
    }
    const file = resolve(root, path);
    if (!liesInside(root, file)) throw corpusRefusal('training source escaped the public corpus');
    const record = records.get(path);
    if (!record) throw corpusRefusal('training source not recorded in the source manifest');
    if (!isRecord(record)) throw corpusRefusal('training source size or manifest hash invalid');
    if ((await stat(file)).size !== record.bytes) {
      throw corpusRefusal('training source changed size');
    }
    const real = await realpath(file);
    if (!liesInside(await realpath(root), real)) {
      throw corpusRefusal('training source points outside E corpus');
    }
    const bytes = await readFile(real);
    if (sha256Hex(bytes) !== record.sha256) throw corpusRefusal('training source hash mismatch');
    const value: unknown = JSON.parse(bytes.toString('utf8'));
    return { value, sha256: record.sha256 };
  }

  return { createdAt: manifest.createdAt, verifiedFile };
}
