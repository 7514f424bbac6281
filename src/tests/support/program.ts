// The system's programs as an operator starts them.

import { execFile, spawn } from 'node:child_process';
import type { TestContext } from 'node:test';
import { fileURLToPath } from 'node:url';
import { PATIENCE_MS } from './until.js';

/** The compiled file of a program, which is named by its path below `src/` without the ending. */
export const programFile = (name: string): string =>
  fileURLToPath(new URL(`../../${name}.js`, import.meta.url));

/**
 * A node in a process of its own, which the test may kill. Otherwise it is stopped after the test.
 */
export function spawnNode(t: TestContext, env: Readonly<Record<string, string | undefined>>) {
  const node = spawn(process.execPath, [programFile('server')], { env });
  t.after(() => node.kill('SIGKILL'));
  return node;
}

/** Runs a program to its end, with these environment variables alone. */
export const runProgram = (
  name: string,
  env: Readonly<Record<string, string>>,
  args: readonly string[] = [],
): Promise<{ readonly status: number | null; readonly output: string; readonly errors: string }> =>
  new Promise((resolve) => {
    const program = execFile(
      process.execPath,
      [programFile(name), ...args],
      { env, timeout: PATIENCE_MS },
      (_error, output, errors) => resolve({ status: program.exitCode, output, errors }),
    );
  });
