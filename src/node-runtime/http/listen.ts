import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { RequestHandler } from './http-router.js';

/** How long a request whose connection was cut may take to finish what it was writing. */
const LAST_WRITES_MS = 3000;
/**
 * So many new connections wait while the node is busy, where the system allows it. A gateway opens one for each
 * of a page's hundreds of files. When a whole club opens the page at once, the files for which there is no room
 * come half a minute late, or never.
 */
const MOST_WAITING = 4096;

/** Starts to serve; completes with the port, which the system chooses when it is given as 0. */
export async function listen(
  server: Server,
  handler: RequestHandler,
  { port, host }: { readonly port: number; readonly host: string },
): Promise<number> {
  server.on('request', handler).listen(port, host, MOST_WAITING);
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

/** Takes no more requests, cuts every connection, and lets writes that are under way finish. */
export async function stopListening(server: Server, handler: RequestHandler): Promise<void> {
  server.close();
  server.closeAllConnections();
  let timer: NodeJS.Timeout | undefined;
  const overdue = new Promise((resolve) => {
    timer = setTimeout(resolve, LAST_WRITES_MS);
  });
  await Promise.race([handler.settled(), overdue]);
  clearTimeout(timer);
}
