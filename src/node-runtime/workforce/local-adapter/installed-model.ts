// The manifest that `npm run setup -- model` writes, and whether the model still is what it names.

import { stat } from 'node:fs/promises';
import { freemem, totalmem } from 'node:os';
import { dirname, resolve } from 'node:path';
import { type Infer, is, read } from '../../../public/common/shapes.js';
import { sha256OfFile } from '../../common/digests.js';
import { hasErrorCode, readJsonFile } from '../../common/files.js';
import { AdapterFailure } from './failure.js';

/** What the runtime and a context need besides the weights. */
const WORKING_BYTES = 300 * 1024 * 1024;

const isManifest = is.object({
  name: is.text({ min: 1, max: 120 }),
  /** Both paths are relative to the manifest's folder, unless they are absolute. */
  runtime: is.text({ min: 1 }),
  file: is.text({ min: 1 }),
  bytes: is.integer({ min: 0 }),
  modifiedMs: is.number(),
  sha256: is.digest,
});

export type InstalledModel = Infer<typeof isManifest>;

/** Null while no model is set up. The paths come back absolute. */
export async function readInstalledModel(manifest: string): Promise<InstalledModel | null> {
  const value = await readJsonFile(manifest).catch((error: unknown) => {
    throw new AdapterFailure('ModelSetupDamaged', error);
  });
  if (value === null) return null;
  const model = read(isManifest, value, () => new AdapterFailure('ModelSetupDamaged'));
  const folder = dirname(manifest);
  return { ...model, runtime: resolve(folder, model.runtime), file: resolve(folder, model.file) };
}

/** macOS counts its caches as used, so what it calls free says nothing about what it can give. */
export function availableMemory(): number {
  const machine = process.platform === 'darwin' ? totalmem() : freemem();
  return Math.min(machine, process.constrainedMemory() || Infinity);
}

/**
 * Damaged weights still load and then answer nonsense under the model's name. Hashing takes seconds,
 * so it is done only when the file was touched since the setup.
 */
export async function requireUsableModel(
  model: InstalledModel,
  memory = availableMemory(),
): Promise<void> {
  const { size, mtimeMs } = await stat(model.file).catch((error: unknown) => {
    throw hasErrorCode(error, 'ENOENT') ? new AdapterFailure('ModelFileMissing') : error;
  });
  const isWhole =
    size === model.bytes &&
    (mtimeMs === model.modifiedMs || (await sha256OfFile(model.file)) === model.sha256);
  if (!isWhole) throw new AdapterFailure('ModelFileDamaged');
  if (memory < size + WORKING_BYTES) throw new AdapterFailure('MemoryError');
}
