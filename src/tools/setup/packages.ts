import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { createFile, removeFolder } from '../../node-runtime/common/files.js';

const NPM_FLAGS = [
  '--ignore-scripts',
  '--no-audit',
  '--no-fund',
  '--prefer-offline',
  '--loglevel=error',
];

/**
 * Installs pinned packages into a folder of their own, without running their scripts. The folder
 * gets its name only when everything is in it, so one that exists is complete.
 */
export async function installPackages(
  folder: string,
  dependencies: Readonly<Record<string, string>>,
  flags: readonly string[] = [],
): Promise<void> {
  if (existsSync(folder)) return;
  const partial = `${folder}.partial`;
  await removeFolder(partial);
  await createFile(join(partial, 'package.json'), JSON.stringify({ private: true, dependencies }));

  const args = ['install', '--prefix=.', ...NPM_FLAGS, ...flags];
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
  await rename(partial, folder);
}
