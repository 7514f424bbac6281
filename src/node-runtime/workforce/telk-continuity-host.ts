// The node's scheduler for AI work that an owner or admin has authorized. Queue, missions and graph all
// end in the executor, which takes one task at a time, so each tick runs them one after another.

import { areFunctions, is } from '../../public/common/shapes.js';
import { messageOf } from '../../public/common/text.js';
import { logFailure } from '../common/log.js';
import { isoTime } from '../common/time.js';

export const TELK_CONTINUITY_SCHEMA = 'krt.telk.continuity-host.v1';

interface Outcome {
  readonly processed?: boolean;
  readonly busy?: boolean;
  readonly reason?: string;
}

export interface Scheduler {
  /** Does one unit of its due work. A failure of that work is stored on it and does not escape. */
  runDue(): Promise<Outcome>;
}

type LastTick = { readonly startedAt: string; readonly finishedAt: string } & (
  | Readonly<Record<'supervised' | 'autonomous' | 'graph', boolean>>
  | { readonly error: string }
);

const STOPPED = Object.freeze({ processed: false, reason: 'SERVICE_STOPPED' });

export function createTELKContinuityHost({
  queue,
  workforce,
  graphRunner,
  intervalMs = 15_000,
  onError = (error) => logFailure('TELK continuity:', messageOf(error)),
  clock = Date.now,
}: {
  readonly queue: Scheduler;
  readonly workforce: Scheduler;
  readonly graphRunner?: Scheduler | undefined;
  readonly intervalMs?: number;
  readonly onError?: (error: unknown) => void;
  readonly clock?: () => number;
}) {
  const functions = [queue?.runDue, workforce?.runDue, onError, clock];
  if (!areFunctions(...functions) || !is.integer({ min: 1000 })(intervalMs)) {
    throw new TypeError('TELK continuity host requires real queues and a valid clock');
  }

  let timer: NodeJS.Timeout | null = null;
  let activeTick: ReturnType<typeof runSchedulers> | null = null;
  let stopping = false;
  let executions = 0;
  let failures = 0;
  let lastTick: LastTick | null = null;
  const timestamp = (): string => isoTime(clock());

  async function runSchedulers() {
    const startedAt = timestamp();
    try {
      const supervised = await queue.runDue();
      if (stopping) return { supervised, workforce: STOPPED };
      const autonomous = await workforce.runDue();
      if (stopping) return { supervised, autonomous, graph: STOPPED };
      const graph = (await graphRunner?.runDue()) ?? { processed: false };
      executions += 1;
      lastTick = {
        startedAt,
        finishedAt: timestamp(),
        supervised: supervised.processed === true,
        autonomous: autonomous.processed === true,
        graph: graph.processed === true,
      };
      return { supervised, autonomous, graph };
    } catch (error) {
      failures += 1;
      lastTick = { startedAt, finishedAt: timestamp(), error: messageOf(error) };
      onError(error);
      return { processed: false, error: 'TELK_HOST_TICK_FAILED' };
    }
  }

  /** A tick that outlasts the interval makes the ones that fall inside it skip. */
  async function tick() {
    if (stopping) return STOPPED;
    if (activeTick) return { busy: true };
    activeTick = runSchedulers().finally(() => {
      activeTick = null;
    });
    return activeTick;
  }

  const status = () =>
    ({
      schema: TELK_CONTINUITY_SCHEMA,
      platform: process.platform,
      running: timer !== null && !stopping,
      active: activeTick !== null,
      executions,
      failures,
      lastTick,
      workerIsolation: 'host-operating-system-must-enforce',
      externalEffectsGranted: false,
    }) as const;

  function start() {
    if (timer) return { started: false, reason: 'ALREADY_RUNNING' } as const;
    stopping = false;
    timer = setInterval(() => void tick(), intervalMs).unref();
    void tick();
    return { started: true, schema: TELK_CONTINUITY_SCHEMA, platform: process.platform } as const;
  }

  /**
   * Lets the scheduler that is at work finish. The running tick ends after it, and then this
   * completes.
   */
  async function stop() {
    stopping = true;
    if (timer) clearInterval(timer);
    timer = null;
    await activeTick;
    return status();
  }

  return { start, stop, tick, status };
}
