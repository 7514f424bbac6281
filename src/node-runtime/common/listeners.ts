// Whether a program listens on this machine. It is how the offline tools notice a running node.

import { connect } from 'node:net';

const PATIENCE = 500;
/** A node that is told to listen on `localhost` gets the one or the other. */
const LOOPBACK = ['127.0.0.1', '::1'];

/** What doesn't answer counts as well. */
const answers = (port: number, host: string): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect({ port, host, timeout: PATIENCE });
    const answer = (isTaken: boolean): void => {
      socket.destroy();
      resolve(isTaken);
    };
    socket.on('connect', () => answer(true));
    // On a busy machine the answer may have come already and only waits to be read.
    socket.on('timeout', () => setImmediate(() => answer(true)));
    socket.on('error', () => answer(false));
  });

/** Whether something listens on a port of this machine's own addresses. */
export const hasListener = async (port: number): Promise<boolean> =>
  (await Promise.all(LOOPBACK.map((host) => answers(port, host)))).includes(true);
