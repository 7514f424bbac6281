// Hands a link to the user's own browser or mail program.

import { spawn } from 'node:child_process';
import type { Environment } from '../node-runtime/common/settings.js';

/** No command shell on any system: `cmd /c start` would run a mail draft's `&body=` as a command. */
const OPENERS: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
  darwin: ['open'],
};

/** Mail drafts open wherever they were meant to; https pages only in place of a new window. */
export function openOutside(
  address: string,
  wish: 'window' | 'navigation',
  environment: Environment,
): void {
  const isWanted =
    address.startsWith('mailto:') || (wish === 'window' && address.startsWith('https://'));
  if (!isWanted || !URL.canParse(address)) return;
  const [command, ...args] = OPENERS[process.platform] ?? ['xdg-open'];
  spawn(command, [...args, new URL(address).href], {
    env: environment,
    stdio: 'ignore',
    detached: true,
  })
    .on('error', ({ message }) => console.error(`A link could not be opened: ${message}`))
    .unref();
}
