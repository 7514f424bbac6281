// A clock that runs as fast as the machine can. It stands still while a node answers, so it doesn't depend on the machine what
// comes first.

import { createCipheriv, createDecipheriv, createHash } from 'node:crypto';
import type { TestContext } from 'node:test';
import { setImmediate } from 'node:timers/promises';

const TAG_BYTES = 16;

/** Browsers seal and open in other threads. Thousands of such short works would mostly wait for their turns. */
const SEALING = {
  importKey: async (_: string, key: Uint8Array) => key,
  digest: async (_: string, data: Uint8Array) => createHash('sha256').update(data).digest(),
  async encrypt({ iv, additionalData }: AesGcmParams, key: Uint8Array, data: Uint8Array) {
    const cipher = createCipheriv('aes-256-gcm', key, iv as Uint8Array);
    cipher.setAAD(additionalData as Uint8Array);
    return Buffer.concat([cipher.update(data), cipher.final(), cipher.getAuthTag()]);
  },
  async decrypt({ iv, additionalData }: AesGcmParams, key: Uint8Array, data: Uint8Array) {
    const decipher = createDecipheriv('aes-256-gcm', key, iv as Uint8Array);
    decipher.setAAD(additionalData as Uint8Array);
    decipher.setAuthTag(data.subarray(-TAG_BYTES));
    return Buffer.concat([decipher.update(data.subarray(0, -TAG_BYTES)), decipher.final()]);
  },
};

/** What an answer passes through goes on by itself for some turns of the event loop. */
const TURNS_AFTER_WORK = 3;

/** Like any steady time, this one never goes back, also not for the next session. */
let steadyTime = performance.now();

export type SimulatedTime = ReturnType<typeof simulateTime>;

export function simulateTime(t: TestContext) {
  const [start, steadyStart] = [Date.now(), steadyTime];
  let working = 0;
  let turns = 0;
  const waiting: { readonly at: number; readonly goOn: () => void }[] = [];
  const isBusy = (): boolean => working > 0 || turns > 0;

  /** Unlike `mock.method`, this keeps no list of the calls, of which there are very many. */
  function replace(object: object, name: string, value: unknown): void {
    Object.defineProperty(object, name, { value, configurable: true });
    t.after(() => Reflect.deleteProperty(object, name));
  }
  t.mock.timers.enable({ apis: ['Date'], now: start });
  Object.assign(performance, { now: () => steadyTime });
  for (const [name, method] of Object.entries(SEALING)) replace(crypto.subtle, name, method);

  return {
    /** In ms since the beginning. */
    now: () => steadyTime - steadyStart,

    wait: (ms: number): Promise<void> =>
      new Promise((goOn) => {
        waiting.push({ at: steadyTime + ms, goOn });
      }),

    /** Has the clock stand still until some work is done. */
    async during<Result>(work: () => Promise<Result>): Promise<Result> {
      working += 1;
      try {
        return await work();
      } finally {
        working -= 1;
        turns = TURNS_AFTER_WORK;
      }
    },

    /** Lets the clock run until nobody waits for it any more. */
    async run(): Promise<void> {
      for (;;) {
        do {
          turns -= 1;
          await setImmediate();
        } while (isBusy());
        const at = Math.min(...waiting.map((each) => each.at));
        const [next] = waiting.splice(
          waiting.findIndex((each) => each.at === at),
          1,
        );
        if (!next) return;
        steadyTime = at;
        t.mock.timers.setTime(start + at - steadyStart);
        next.goOn();
      }
    },
  };
}
