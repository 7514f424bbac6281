// Decides what runs a worker script: the node's own executable for JavaScript, the configured
// interpreter for anything else. Pipes, environment, limits and exit codes are the same for both.
//
//   runChild({ ...workerCommand({ script, interpreter, env }), input, mostOutput, mostErrors, timeoutMs })

import { existsSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';
import type { ChildCommand } from './child-process.js';
import type { Environment } from './settings.js';

const DEFAULT_INTERPRETER = process.platform === 'win32' ? 'python' : 'python3';

/** Two threads, no graphics processor, and no packages from the user's own folders. */
export const CPU_WORKER_VARIABLES = {
  PYTHONNOUSERSITE: '1',
  CUDA_VISIBLE_DEVICES: '',
  HIP_VISIBLE_DEVICES: '',
  OMP_NUM_THREADS: '2',
} as const;

interface WorkerScript {
  readonly script: string;
  /** The program that runs the script. When unset or empty, it is the system's Python. */
  readonly interpreter?: string | undefined;
  /** Arguments for the interpreter itself; "-B" by default. */
  readonly flags?: readonly string[];
  /** Arguments for the script. */
  readonly args?: readonly string[];
  readonly env: Environment;
}

const runsUnderNode = (script: string): boolean => /\.m?js$/.test(script);

/** Whether there is such a program: at its path, or by its bare name on the search path. */
export function programExists(program: string, environment: Environment = process.env): boolean {
  if (basename(program) !== program) return existsSync(program);
  const names = process.platform === 'win32' ? [program, `${program}.exe`] : [program];
  const folders = (environment.PATH ?? '').split(delimiter);
  return folders.some((folder) => names.some((name) => existsSync(join(folder, name))));
}

export function workerCommand(worker: WorkerScript): ChildCommand {
  const { script, interpreter, flags = ['-B'], args = [], env } = worker;
  if (!runsUnderNode(script)) {
    return { command: interpreter || DEFAULT_INTERPRETER, args: [...flags, script, ...args], env };
  }
  return { command: process.execPath, args: [script, ...args], env };
}
