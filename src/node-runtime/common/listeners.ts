// Whether a program listens on this machine. It is how the offline tools notice a running node.

import { connect } from 'node:net';

const PATIENCE = 500;

/** Whether something listens on a port of the loopback address; what doesn't answer counts as well. */
export const hasListener = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect({ port, host: '127.0.0.1', timeout: PATIENCE });
    const answer = (isTaken: boolean): void => {
      socket.destroy();
      resolve(isTaken);
    };
    socket.on('connect', () => answer(true));
    // On a busy machine the answer may have come already and only waits to be read.
    socket.on('timeout', () => setImmediate(() => answer(true)));
    socket.on('error', () => answer(false));
  });
