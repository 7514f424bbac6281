// The worker's command, as the operator of a second machine runs it.

import { spawn } from 'node:child_process';
import type { TestContext } from 'node:test';
import { programFile, runProgram } from './program.js';

export const WORKER = 'node-runtime/mesh/mesh-worker';

export const runWorker = (...args: readonly string[]) => runProgram(WORKER, {}, args);

/** Starts `serve`, whose first cycle begins at once. `target` is folder, node id and gateway. */
export function serve(
  t: TestContext,
  target: readonly string[],
  env: Readonly<Record<string, string>>,
) {
  const child = spawn(process.execPath, [programFile(WORKER), 'serve', ...target], { env });
  t.after(() => child.kill('SIGKILL'));
  const worker = { child, errors: '' };
  child.stderr.on('data', (text) => {
    worker.errors += text;
  });
  return worker;
}
