// A whole node in a process of its own, whose schedulers tick 300 times as often, and which tells the
// test what it has loaded, opened and left behind. `node-process.ts` starts it.

import { createHook } from 'node:async_hooks';
import type { ChildProcess } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import { promises, readdirSync, readlinkSync } from 'node:fs';
import { Session } from 'node:inspector';
import { syncBuiltinESMExports } from 'node:module';

export interface Observation {
  /** By the period of each scheduler that runs, how often it has ticked. */
  readonly ticks: Readonly<Record<string, number>>;
  /** Every path that it has opened or read so far, in order. */
  readonly opened: readonly string[];
  readonly modules: readonly string[];
}

const SCHEDULER_PERIODS = new Set([15_000, 60_000, 120_000]);
const ticks: Record<string, number> = {};
const { setInterval: everyMs } = globalThis;
let schedulers = 0;
Object.assign(globalThis, {
  setInterval(tick: () => void, ms: number) {
    if (!SCHEDULER_PERIODS.has(ms)) return everyMs(tick, ms);
    schedulers += 1;
    const name = `${schedulers}: ${ms} ms`;
    ticks[name] = 0;
    return everyMs(() => {
      ticks[name] = (ticks[name] ?? 0) + 1;
      tick();
    }, ms / 300);
  },
});

const opened: string[] = [];
for (const name of ['open', 'readFile'] as const) {
  const call = promises[name] as (...args: unknown[]) => unknown;
  Object.assign(promises, {
    [name]: (...args: unknown[]) => {
      opened.push(String(args[0]));
      return call(...args);
    },
  });
}
syncBuiltinESMExports();

/** The timers that the program itself has set, each with the line that did so. */
const timers = new Map<object, string>();
createHook({
  init(_id, type, _trigger, timer) {
    if (type !== 'Timeout') return;
    const frames = (new Error().stack ?? '').split('\n').slice(1);
    const caller = frames.find((frame) => !/hurried-node|async_hooks|timers/.test(frame));
    if (caller?.includes('file:')) timers.set(timer, caller.trim());
  },
}).enable();

const children: ChildProcess[] = [];
subscribe('child_process', (message) =>
  children.push((message as { process: ChildProcess }).process),
);

function loadedModules(): string[] {
  const modules: string[] = [];
  const session = new Session();
  session.connect();
  session.on('Debugger.scriptParsed', ({ params }) => modules.push(params.url));
  session.post('Debugger.enable');
  session.disconnect();
  return modules.filter((url) => url.startsWith('file:'));
}

function openFiles(): string[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc/self/fd').flatMap((descriptor) => {
    try {
      return [readlinkSync(`/proc/self/fd/${descriptor}`)];
    } catch {
      // The descriptor of the directory listing itself, which is closed by now.
      return [];
    }
  });
}

function leftRunning(): string[] {
  const running = [...timers].filter(([timer]) => !Reflect.get(timer, '_destroyed'));
  return [
    ...running.map(([, caller]) => `timer ${caller}`),
    ...children
      .filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null)
      .map(({ spawnargs }) => `child ${spawnargs.join(' ')}`),
  ];
}

const filesLeftOpen = (): string[] =>
  openFiles().filter((path) => path.startsWith(process.env.COLLAB_DATA_DIR ?? ''));

const { startNode } = await import('../../server.js');
const node = await startNode();

async function answer(question: unknown): Promise<Observation | string[]> {
  if (question === 'observe') return { ticks, opened, modules: loadedModules() };
  await node.close();
  return [...leftRunning(), ...filesLeftOpen()];
}

process.on('message', (question) => void answer(question).then((value) => process.send?.(value)));
// Also when the test itself is killed.
process.on('disconnect', () => void node.close());
process.send?.(node.port);
