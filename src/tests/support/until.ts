import { setTimeout } from 'node:timers/promises';

/**
 * How long any test waits for what it expects. Only a failing test ever takes that long, so it is
 * measured for a machine that has far more work than processors. Set WOVENT_TEST_PATIENCE_MS while you
 * work on a test that fails.
 */
export const PATIENCE_MS = Number(process.env.WOVENT_TEST_PATIENCE_MS) || 180_000;

export class NeverTrue extends Error {}

/** Waits for a condition that nothing announces; completes with its first truthy value. */
export async function until<Value>(
  look: () => Value | Promise<Value>,
  patienceMs = PATIENCE_MS,
): Promise<NonNullable<Value>> {
  const start = performance.now();
  for (;;) {
    const value = await look();
    if (value) return value;
    const waited = performance.now() - start;
    if (waited > patienceMs) throw new NeverTrue(`Never came true: ${look.toString()}`);
    // Ever more rarely: the looking must not take the processor from what it waits for.
    await setTimeout(Math.min(10 + waited / 20, 200));
  }
}
