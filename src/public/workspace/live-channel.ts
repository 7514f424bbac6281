// What the page's two live connections to its node have in common.

import { parseJson } from '../common/text.js';

/**
 * A live channel's address on this page's own node, or null when the connection would be
 * unencrypted.
 */
export function channelAddress(path: string): string | null {
  const { protocol, hostname, host } = location;
  if (protocol === 'https:') return `wss://${host}${path}`;
  const onThisDevice = hostname === 'localhost' || hostname === '127.0.0.1';
  return onThisDevice ? `ws://${host}${path}` : null;
}

export const isUsable = (socket: WebSocket): boolean =>
  socket.readyState === WebSocket.OPEN || socket.readyState === WebSocket.CONNECTING;

/** Closes a connection; a browser reports it as an error when that happens before it is open. */
export function closeQuietly(socket: WebSocket): void {
  if (socket.readyState !== WebSocket.CONNECTING) socket.close();
  else socket.addEventListener('open', () => socket.close());
}

/** A frame's fields; null when it is no JSON object. */
export function frameFields(data: unknown): Readonly<Record<string, unknown>> | null {
  const frame = parseJson(String(data));
  return typeof frame === 'object' ? (frame as Record<string, unknown> | null) : null;
}
