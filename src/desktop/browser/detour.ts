// While another user's node has the port of this user's pages, the browser takes every connection to
// that port to the user's own node. The pages keep their address, and with it all that is stored there.

import { FOLDER_HEADER, folderDigest } from '../../node-runtime/common/desktop-folders.js';
import { nodeBase } from '../addresses.js';
import type { Ports } from '../own-port.js';
import type { Session } from './pipe.js';

export interface Detour extends Ports {
  /** The folder that the user's own node serves. */
  readonly dataRoot: string;
}

interface Paused {
  readonly requestId: string;
  readonly responseErrorReason?: string;
  readonly responseHeaders?: readonly { readonly name: string; readonly value: string }[];
}

export const detourSwitches = ({ port, nodePort }: Ports): string[] => [
  `--host-resolver-rules=MAP 127.0.0.1:${port} 127.0.0.1:${nodePort}`,
  // The browser would warn of the switch above across every window.
  '--test-type',
];

/**
 * Fails unless the browser takes the detour. One that ignored it would open the stored workspaces to
 * the other user's node. The answer is dropped before the page could show it.
 */
export async function requireDetour(page: Session, { port, dataRoot }: Detour): Promise<void> {
  const answered = new Promise<Paused>((resolve) => page.on('Fetch.requestPaused', resolve));
  await page.send('Fetch.enable', { patterns: [{ requestStage: 'Response' }] });
  page.tell('Page.navigate', { url: `${nodeBase(port)}/api/health` });
  const answer = await Promise.race([answered, page.ended]);
  if (!answer) throw new Error('The window has closed');
  const { requestId, responseErrorReason, responseHeaders = [] } = answer;
  await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  if (responseErrorReason) throw new Error('Wovent’s node does not answer. Start Wovent again');
  const folder = responseHeaders.find(({ name }) => name.toLowerCase() === FOLDER_HEADER)?.value;
  if (folder === folderDigest(dataRoot)) return;
  throw new Error(
    `Another user of this computer has Wovent running on port ${port}, where your unsent work is kept, and this browser can't open yours beside it. Restart the computer, and start yours first.`,
  );
}
