// Gathers the files of an installation that the scan looks at.

import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';

export const MOST_FILES = 5000;
export const DEEPEST_FOLDER = 10;

const INSPECTED = /\.(?:m?js|html|json|ya?ml|css)$/;
const SKIPPED = new Set([
  '.git',
  '_rollback_pre_v052',
  '__pycache__',
  '.venv',
  'dist',
  '.cache',
  'occupational-data',
  'node_modules',
]);
/**
 * The scan skips these folders only directly below the root. Deeper down, they are ordinary folders
 * of modules.
 */
const SKIPPED_AT_THE_TOP = new Set(['data', 'windows']);

/** The files by their paths below the root, and whether a limit kept any from being seen. */
export async function walkInstallation(root: string, dataRoot: string) {
  const files: string[] = [];
  let isComplete = true;

  async function enter(folder: string, depth: number): Promise<void> {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const path = join(folder, entry.name);
      if (SKIPPED.has(entry.name) || (depth === 0 && SKIPPED_AT_THE_TOP.has(entry.name))) continue;
      if (entry.isDirectory()) {
        if (resolve(root, path) === dataRoot) continue;
        if (depth < DEEPEST_FOLDER) await enter(path, depth + 1);
        else isComplete = false;
      } else if (entry.isFile() && INSPECTED.test(entry.name)) {
        files.push(path);
      }
      if (files.length >= MOST_FILES) {
        isComplete = false;
        return;
      }
    }
  }

  await enter('', 0);
  return { files, isComplete };
}
