import type { EventEmitter } from 'node:events';
import { refusal } from './refusal.js';

/**
 * Runs the holder after every earlier holder of the same key, and hands on its outcome. Where it serves a
 * request or makes a response that closes while it waits, it is given up at once and needs no more memory.
 */
export type WithLock = <Result>(
  key: string,
  holder: () => Promise<Result>,
  served?: Pick<EventEmitter, 'once'>,
) => Promise<Result>;

/**
 * Nobody is left to read this answer. It counts as a failure, so that a copy of the request, which a browser
 * sends after a broken connection, is carried out.
 */
export const aborted = () => refusal(503, 'Request aborted');

const due: (() => void)[] = [];

function beginNext(): void {
  due.shift()?.();
  if (due.length > 0) setImmediate(beginNext);
}

/**
 * Begins one holder at a time, and lets the node take up whatever else has arrived in between. Otherwise a
 * hundred requests of one person, each of a few milliseconds, would hold up everybody else for seconds.
 */
function beginSoon(start: () => void): void {
  due.push(start);
  if (due.length === 1) setImmediate(beginNext);
}

/**
 * A line for each key, kept in memory only while somebody holds or awaits a place in it: as many holders as
 * `most` says run at once, and the others follow in their order. A failed holder concerns its caller alone.
 */
export function createFewAtOnce(most: number): WithLock {
  const lines = new Map<string, { running: number; readonly waiting: (() => void)[] }>();
  return async (key, holder, served) => {
    const line = lines.get(key) ?? { running: 0, waiting: [] };
    lines.set(key, line);
    await new Promise<void>((start, giveUp) => {
      if (line.running === most) {
        line.waiting.push(start);
        served?.once('close', () => {
          const place = line.waiting.indexOf(start);
          if (place === -1) return;
          line.waiting.splice(place, 1);
          giveUp(aborted());
        });
        return;
      }
      line.running += 1;
      start();
    });
    try {
      return await holder();
    } finally {
      // Whoever ends hands their place on, so nobody who comes now gets in between.
      const next = line.waiting.shift();
      if (next) beginSoon(next);
      else line.running -= 1;
      if (line.running === 0) lines.delete(key);
    }
  };
}

/** A lock for each key. It is not reentrant: a holder that asks for its own key waits for itself. */
export const createQueueLock = (): WithLock => createFewAtOnce(1);
