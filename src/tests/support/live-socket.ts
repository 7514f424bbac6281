// A client of the live channels that keeps what it hears until a test asks for it.

import { once } from 'node:events';
import { type ClientOptions, WebSocket } from 'ws';

export interface LiveSocket {
  send(frame: unknown): void;
  /** The next frame from the node. */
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
      return frame ? Promise.resolve(frame) : new Promise((resolve) => awaited.push(resolve));
    },
    ended,
    close: () => socket.close(),
  };
}
