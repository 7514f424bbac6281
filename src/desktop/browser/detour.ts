// The browser takes every connection to the port of the pages to the program's passage, which leads to the user's
// own node and nowhere else. The pages keep their address, and with it all that is stored there.

import { setTimeout as sleep } from 'node:timers/promises';
import { nodeBase } from '../addresses.js';
import type { Session } from './pipe.js';

const ANSWER_MS = 45_000;

export interface Detour {
  /** The port in the address of the pages. */
  readonly port: number;
  readonly passagePort: number;
  /** Whether another user's node has the port of the pages. */
  readonly isRequired: boolean;
}

interface Paused {
  readonly requestId: string;
  readonly responseErrorReason?: string;
}

interface Received {
  readonly response: { readonly url: string; readonly remotePort?: number };
}

export const detourSwitches = ({ port, passagePort }: Detour): string[] => [
  `--host-resolver-rules=MAP 127.0.0.1:${port} 127.0.0.1:${passagePort}`,
  // The browser would warn of the switch above across every window.
  '--test-type',
];

/**
 * Fails unless the browser takes the detour. One that ignored it would open the stored workspaces to
 * the other user's node. Of the answer only the port counts from which it came. An empty one takes its place
 * before the page could show it.
 */
export async function requireDetour(page: Session, { port, passagePort }: Detour): Promise<void> {
  const answered = new Promise<Paused>((resolve) => page.on('Fetch.requestPaused', resolve));
  const address = `${nodeBase(port)}/api/health`;
  const source = new Promise<number | undefined>((resolve) =>
    page.on('Network.responseReceived', ({ response: { url, remotePort } }: Received) => {
      if (url === address) resolve(remotePort);
    }),
  );
  await page.send('Network.enable');
  // What the pages' offline worker answers can't be held here, and would show in the window.
  await page.send('Network.setBypassServiceWorker', { bypass: true });
  await page.send('Fetch.enable', { patterns: [{ requestStage: 'Response' }] });
  page.tell('Page.navigate', { url: address });
  const silence: Paused = { requestId: '', responseErrorReason: 'TimedOut' };
  const answer = await Promise.race([
    answered,
    page.ended,
    sleep(ANSWER_MS, silence, { ref: false }),
  ]);
  if (!answer) throw new Error('The window has closed');
  const { requestId, responseErrorReason } = answer;
  if (responseErrorReason) throw new Error('Wovent’s node does not answer. Start Wovent again');
  await page.send('Fetch.continueResponse', { requestId, responseCode: 204, responseHeaders: [] });
  const takenTo = await Promise.race([source, page.ended]);
  await page.send('Network.disable');
  if (takenTo === passagePort) return;
  throw new Error(
    `Another user of this computer has Wovent running on port ${port}, where your unsent work is kept, and this browser can't open yours beside it. Restart the computer, and start yours first.`,
  );
}
