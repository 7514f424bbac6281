// Runs the installation's own quick checks. Whoever asks for it chooses no command, test or path.

import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type ChildLimits,
  listedEnvironment,
  runChild,
  SYSTEM_VARIABLES,
} from '../common/child-process.js';
import { sha256Hex } from '../common/digests.js';
import { INSTALLATION_ROOT } from '../common/installation.js';

const MOST_TEST_FILES = 250;
const TIMEOUT_MS = 150_000;

export const isTestFile = (name: string): boolean => name.endsWith('.test.js');

/** Runs files of an installation's `tests` folder. They see neither the data folder nor any key. */
export const runTestFiles = (root: string, names: readonly string[], limits: ChildLimits) =>
  runChild({
    command: process.execPath,
    args: ['--test', '--test-concurrency=2', ...names.map((name) => join(root, 'tests', name))],
    cwd: root,
    env: listedEnvironment(SYSTEM_VARIABLES),
    ...limits,
  });

/** The number that the runner's summary gives for a word, or 0. */
function summaryCount(lines: readonly string[], word: string): number {
  const beginning = new RegExp(`^\\s*(?:[#ℹ]\\s*)?${word}\\s+\\d`);
  const line = lines.find((each) => beginning.test(each)) ?? '';
  return Number(/(?<!\d)\d+$/.exec(line.trimEnd())?.[0] ?? 0);
}

/** A suite that fails or is stopped is no failure of the run: its receipt says so. */
export async function runSoftwareTests(
  options: {
    readonly cwd?: string;
    readonly timeoutMs?: number;
    readonly signal?: AbortSignal | undefined;
  } = {},
) {
  const { cwd = INSTALLATION_ROOT, timeoutMs = TIMEOUT_MS, signal } = options;
  const names = (await readdir(join(cwd, 'tests'))).filter(isTestFile).sort();
  if (names.length === 0 || names.length > MOST_TEST_FILES) {
    throw new Error('No approved bounded test suite');
  }
  const { ending, exitCode, output } = await runTestFiles(cwd, names, {
    mostOutput: 200_000,
    mostErrors: 20_000,
    timeoutMs,
    signal,
  });
  if (ending === 'not-started') throw new Error('Software test runner failed to start');
  const lines = output.split(/\r?\n/);
  const count = (word: string): number => summaryCount(lines, word);
  const [tests, fail] = [count('tests'), count('fail')];
  return {
    exitCode,
    tests,
    pass: count('pass'),
    fail,
    cancelled: count('cancelled'),
    skipped: count('skipped'),
    sourceSha256: sha256Hex(output),
    kind: 'real_node_test_execution',
    timedOut: ending === 'timed-out',
    passed: exitCode === 0 && tests > 0 && fail === 0,
  } as const;
}

export type TestRunReceipt = Awaited<ReturnType<typeof runSoftwareTests>>;
