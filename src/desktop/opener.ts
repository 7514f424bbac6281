// Hands a link to the user's own browser or mail program.

import { spawn } from 'node:child_process';
import type { Environment } from '../node-runtime/common/settings.js';

/** No command shell on any system: `cmd /c start` would run a mail draft's `&body=` as a command. */
const OPENERS: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
  darwin: ['open'],
};

/**
 * Opens a mail draft in any case, but an https page only when the page wanted a new window for it.
 */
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
