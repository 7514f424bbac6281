// A client of the live channels that keeps what it hears until a test asks for it.

import { once } from 'node:events';
import { type ClientOptions, WebSocket } from 'ws';
import { NeverTrue, PATIENCE_MS } from './until.js';

export interface LiveSocket {
  send(frame: unknown): void;
  /** The next frame from the node. Fails when none comes. */
  next(): Promise<Record<string, unknown>>;
  /** The code and the reason with which the node ended the connection. */
  readonly ended: Promise<readonly [number, string]>;
  close(): void;
}

/** Connects; rejects when the node refuses the upgrade. */
export async function openLiveSocket(
  address: string,
  path: string,
  headers: Readonly<Record<string, string>> = {},
  options: ClientOptions = {},
): Promise<LiveSocket> {
  const socket = new WebSocket(`${address.replace('http', 'ws')}${path}`, { headers, ...options });
  const heard: Record<string, unknown>[] = [];
  const awaited: ((frame: Record<string, unknown>) => void)[] = [];
  socket.on('message', (data: Buffer) => {
    const frame = JSON.parse(data.toString('utf8')) as Record<string, unknown>;
    const waiting = awaited.shift();
    if (waiting) waiting(frame);
    else heard.push(frame);
  });
  const ended = new Promise<readonly [number, string]>((resolve) => {
    socket.on('close', (code, reason) => resolve([code, reason.toString('utf8')]));
  });
  await once(socket, 'open');
  return {
    send: (frame) => socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame)),
    next() {
      const frame = heard.shift();
      if (frame) return Promise.resolve(frame);
      return new Promise((resolve, reject) => {
        awaited.push(resolve);
        // Unlike `setTimeout`, this goes on while a test holds the clock.
        const patience = AbortSignal.timeout(PATIENCE_MS);
        patience.addEventListener('abort', () => reject(new NeverTrue('No frame came')));
      });
    },
    ended,
    close: () => socket.close(),
  };
}
