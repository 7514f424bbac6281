// Keeps a recovery away from a rotation that is still running. Somebody may take a slow rotation for a
// dead one; undoing it while it replaces files would leave some of them under a key that nobody has.

import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { createFile, hasErrorCode, namesIn, removeFile } from '../../common/files.js';
import { hasListener } from '../../common/listeners.js';
import { refused } from './refused.js';

const AT_WORK = /^at-work-(\d+)-(\d+)$/;

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return !hasErrorCode(error, 'ESRCH');
  }
}

/** Another program may have the number or the port of a process that was killed, but hardly both. */
async function isAtWork(sign: string): Promise<boolean> {
  const [, processId, port] = AT_WORK.exec(sign) ?? [];
  return port !== undefined && isRunning(Number(processId)) && (await hasListener(Number(port)));
}

/**
 * Runs the work unless another process is at work on the same stage. A process shows that it lives by
 * listening on a port of its own: that ends with it, however it ends.
 */
export async function workAlone<Result>(
  stage: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const listener = createServer((socket) => socket.destroy()).listen(0, '127.0.0.1');
  await once(listener, 'listening');
  const sign = `at-work-${process.pid}-${(listener.address() as AddressInfo).port}`;
  try {
    await createFile(join(stage, sign), '');
    for (const other of await namesIn(stage)) {
      if (other !== sign && (await isAtWork(other))) {
        throw refused('this key rotation or its recovery is still running', 503);
      }
    }
    return await work();
  } finally {
    await removeFile(join(stage, sign)).catch(() => undefined);
    listener.close();
  }
}
