// The thread in which a node inspects its rooms.

import { parentPort, workerData } from 'node:worker_threads';
import { inspectRooms } from './room-inspection.js';

const report = (line: string): void => {
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- A thread has no origin.
  parentPort?.postMessage(line);
};

await inspectRooms(String(workerData), report);
