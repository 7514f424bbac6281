// A port for whoever opens it more than once, or has another program open it. The system gives those from 32768 on
// to any connection, so one that was free a moment ago may be taken.

import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { hasListener } from '../../node-runtime/common/listeners.js';

/** Above the ports that the desktop programs choose for themselves. */
const FIRST = 30_000;
const LAST = 32_767;

export async function freePort(): Promise<number> {
  for (let port = FIRST; port <= LAST; port += 1) {
    // Until this process ends, the datagram port of the same number keeps other tests away.
    const mark = createSocket('udp4').unref();
    const isOurs = await once(mark.bind(port, '127.0.0.1'), 'listening').then(
      () => true,
      () => false,
    );
    if (!isOurs) mark.close();
    else if (!(await hasListener(port))) return port;
  }
  throw new Error('No port is free');
}
