// The scan's run of the quick checks that stand directly in `tests`.

import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '../../../common/digests.js';
import { hasErrorCode } from '../../../common/files.js';
import { isTestFile, runTestFiles } from '../../../workforce/fixed-test-run.js';

const LIMITS = { timeoutMs: 150_000, mostOutput: 160_000, mostErrors: Infinity };

/** These read files of the source tree, which a packaged installation doesn't have. */
const SOURCE_ONLY_TESTS = [
  'gateway-deployment-contract.test.js',
  'scouts-advanced-role-program.test.js',
  'ios-invite-voice-source.test.js',
];

const NOT_DISTRIBUTED = {
  passed: null,
  unavailable: true,
  packagedRuntime: true,
  reason: 'SOURCE_TEST_SUITE_NOT_DISTRIBUTED',
  total: 0,
  passedCount: 0,
  failed: 0,
  timedOut: false,
  externalActionsExecuted: false,
} as const;

/** Given no file, the runner would search the whole installation for tests. */
const NOTHING_RAN = { ending: 'exited', exitCode: null, output: '' } as const;

export type TestSuiteResult = Awaited<ReturnType<typeof runTestSuite>>;

export const isPackaged = (root: string): boolean =>
  /(?:^|\/)resources\/app(?:\/|$)/i.test(root.replaceAll('\\', '/'));

export function selectKelvoTests(root: string, entries: readonly string[]) {
  const packaged = isPackaged(root);
  const excludedSourceOnly = SOURCE_ONLY_TESTS.filter((name) => packaged && entries.includes(name));
  return {
    packaged,
    entries: entries.filter((name) => !excludedSourceOnly.includes(name)),
    excludedSourceOnly,
  };
}

export async function runTestSuite(root: string, signal?: AbortSignal) {
  const names = await readdir(join(root, 'tests')).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENOENT') && isPackaged(root)) return null;
    throw error;
  });
  if (!names) return NOT_DISTRIBUTED;
  const { packaged, entries, excludedSourceOnly } = selectKelvoTests(
    root,
    names.filter(isTestFile),
  );
  const run: Awaited<ReturnType<typeof runTestFiles>> =
    entries.length > 0 ? await runTestFiles(root, entries, { ...LIMITS, signal }) : NOTHING_RAN;
  const { ending, exitCode, output } = run;
  if (ending === 'not-started') {
    return { passed: false, error: 'test-runner-unavailable', detail: run.startFailure } as const;
  }
  // The summary comes last; a test's own name may hold the same words.
  const count = (word: string): number =>
    Number([...output.matchAll(new RegExp(`${word}\\s+(\\d+)`, 'g'))].at(-1)?.[1] ?? 0);
  const [total, failed] = [count('tests'), count('fail')];
  return {
    passed: exitCode === 0 && total > 0 && failed === 0,
    exitCode,
    skippedSourceOnlyTests: excludedSourceOnly,
    packagedRuntime: packaged,
    total,
    passedCount: count('pass'),
    failed,
    timedOut: ending === 'timed-out' || ending === 'flooded',
    outputSha256: sha256Hex(output),
    stderrPresent: run.wroteErrors === true,
  };
}
