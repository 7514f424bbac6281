import { setTimeout } from 'node:timers/promises';

/** Waits for a condition that nothing announces; completes with its first truthy value. */
export async function until<Value>(
  look: () => Value | Promise<Value>,
  patienceMs = 20_000,
): Promise<NonNullable<Value>> {
  const deadline = Date.now() + patienceMs;
  for (;;) {
    const value = await look();
    if (value) return value;
    if (Date.now() > deadline) throw new Error(`Never came true: ${look.toString()}`);
    await setTimeout(10);
  }
}
