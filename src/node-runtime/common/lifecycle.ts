// What a running node has started, so that `close` can stop all of it.

import { messageOf } from '../../public/common/text.js';
import { requireFreeHandles } from './load-once.js';
import { logFailure, oncePerCause } from './log.js';
import { isRefusal, refusal } from './refusal.js';

export interface Schedule {
  /** What the log line of a failed tick begins with. */
  readonly label: string;
  /** Both count from now: 12 s and 60 s give ticks at 12 s, 60 s, 120 s and so on. */
  readonly firstMs: number;
  readonly everyMs: number;
  readonly tick: () => Promise<unknown>;
}

/** The code of a refusal whose only reason is that the node is stopping. */
export const NODE_STOPPING = 'NODE_STOPPING';

/** Logs a failed tick, unless it failed only because the node is stopping. */
export function logTick(
  label: string,
  error: unknown,
  log: (line: string) => void = logFailure,
): void {
  if (isRefusal(error) && error.code === NODE_STOPPING) return;
  log(`${label} ${messageOf(error)}`);
}

export function createLifecycle(log: (line: string) => void = logFailure) {
  const note = oncePerCause(log);
  const stops: (() => unknown)[] = [];
  const timers: NodeJS.Timeout[] = [];
  let closing: Promise<void> | undefined;

  /** Runs every stop, also those behind one that fails, and then fails with the first error. */
  async function stopAll(): Promise<void> {
    for (const timer of timers) clearTimeout(timer);
    const failures: unknown[] = [];
    for (const stop of stops.toReversed()) {
      try {
        await stop();
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }

  /** Building begins with imports. */
  async function begin<Services>(assemble: () => Promise<Services>): Promise<Services> {
    requireFreeHandles();
    return assemble();
  }

  /**
   * Builds its services at the first call, and gives the same ones to every call. After a failure the next
   * call tries again. Once `close` has begun nothing is built any more, since nobody would stop it.
   */
  function onDemand<Services>(assemble: () => Promise<Services>) {
    let assembled: Promise<Services> | undefined;
    async function services(): Promise<Services> {
      if (closing && !assembled) {
        throw refusal(503, 'The node is stopping', NODE_STOPPING);
      }
      assembled ??= begin(assemble).catch((error: unknown) => {
        assembled = undefined;
        throw error;
      });
      return assembled;
    }
    return Object.assign(services, {
      /** For `close`: waits for services that are being built, and builds none. */
      ifAssembled: async () => assembled?.catch(() => undefined),
    });
  }

  return {
    onDemand,
    /** Registers what `close` must do. What was registered last is stopped first. */
    onClose: (stop: () => unknown) => void stops.push(stop),
    /**
     * Ticks until `close`, which waits for running ticks. Of failed ticks each cause is logged, and no
     * more.
     */
    repeat({ label, firstMs, everyMs, tick }: Schedule): void {
      const ticks = new Set<Promise<unknown>>();
      stops.push(() => Promise.all(ticks));
      const run = (): void => {
        const running = Promise.resolve()
          .then(tick)
          .catch((error: unknown) => logTick(label, error, () => note(label, error)))
          .finally(() => ticks.delete(running));
        ticks.add(running);
      };
      timers.push(setTimeout(run, firstMs), setInterval(run, everyMs));
    },
    close: () => (closing ??= stopAll()),
  };
}

export type Lifecycle = ReturnType<typeof createLifecycle>;
