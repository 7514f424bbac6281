// The system's programs as an operator starts them.

import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';

/** The file of a program that is named as below `src/`, without its ending. */
export const programFile = (name: string): string =>
  fileURLToPath(new URL(`../../${name}.js`, import.meta.url));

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
      { env, timeout: 30_000 },
      (_error, output, errors) => resolve({ status: program.exitCode, output, errors }),
    );
  });
