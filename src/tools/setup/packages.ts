import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isProcessAlive } from '../../node-runtime/common/child-process.js';
import { createFile, namesIn, removeFolder, renameOver } from '../../node-runtime/common/files.js';

const NPM_FLAGS = [
  '--ignore-scripts',
  '--no-audit',
  '--no-fund',
  '--prefer-offline',
  '--loglevel=error',
];

const PARTIAL = '.partial-';

type Versions = Readonly<Record<string, string>>;

/**
 * The packages of an engine, from the `package.json` in its folder. The lock file beside it pins what
 * they need in turn; after a change, `npm install --package-lock-only` in that folder renews it.
 */
export function versionsIn(engine: URL): Versions {
  const text = readFileSync(new URL('package.json', engine), 'utf8');
  return (JSON.parse(text) as { readonly dependencies: Versions }).dependencies;
}

/** Removes what interrupted setups left. One that is still being written to waits for the next. */
async function removeAbandoned(folder: string): Promise<void> {
  const prefix = `${basename(folder)}${PARTIAL}`;
  for (const name of await namesIn(dirname(folder))) {
    if (!name.startsWith(prefix) || isProcessAlive(Number(name.slice(prefix.length)))) continue;
    await removeFolder(join(dirname(folder), name)).catch(() => undefined);
  }
}

/**
 * Installs an engine's locked packages into a folder of their own, without running their scripts. The
 * folder gets its name only when everything is in it, so one that exists is complete. `required` are
 * packages that the lock file has as optional ones and that this system cannot do without.
 */
export async function installPackages(
  folder: string,
  engine: URL,
  required: Versions = {},
  flags: readonly string[] = [],
): Promise<void> {
  await removeAbandoned(folder);
  if (existsSync(folder)) return;
  // The npm of a killed setup may still be at work, and two in one folder spoil each other's files.
  const partial = `${folder}${PARTIAL}${process.pid}`;
  await removeFolder(partial);
  const dependencies = { ...versionsIn(engine), ...required };
  await createFile(join(partial, 'package.json'), JSON.stringify({ private: true, dependencies }));
  const lock = 'package-lock.json';
  await createFile(join(partial, lock), await readFile(new URL(lock, engine)));

  const args = ['ci', '--prefix=.', ...NPM_FLAGS, ...flags];
  const options = { cwd: partial, stdio: ['ignore', 'ignore', 2] } satisfies Parameters<
    typeof spawn
  >[2];
  // npm hands its own script to what it runs, which avoids the differences between shells.
  const npm = process.env.npm_execpath;
  const child = npm
    ? spawn(process.execPath, [npm, ...args], options)
    : spawn('npm', args, { ...options, shell: process.platform === 'win32' });
  const [exitCode] = (await once(child, 'exit')) as [number | null];
  if (exitCode !== 0) throw new Error('npm could not install the packages. Run the command again.');
  // Another setup may have finished meanwhile.
  if (existsSync(folder)) await removeFolder(partial);
  else await renameOver(partial, folder);
}
