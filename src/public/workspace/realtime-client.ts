// The realtime subscription: the node tells the page at once when the active organization's room changes.

import { channelAddress, closeQuietly, frameFields, isUsable } from './live-channel.js';

export const REALTIME_CONNECTED = 'Realtime connected';

interface Subscription {
  readonly socket: WebSocket;
  readonly id: string;
  readonly proof: string;
}

/**
 * The node's notices carry the number of envelopes in the room. This number stands for a new chat
 * message instead.
 */
const MESSAGE_NOTICE = -1;

let current: Subscription | null = null;
let messageListener = (): void => {};

/**
 * Sets the function to call when the node has stored a chat message, or may have done so while the
 * page wasn't connected.
 */
export function onMessageNotice(listener: () => void): void {
  messageListener = listener;
}

/** Ends the subscription without reporting anything. */
export function closeRealtime(): void {
  const last = current;
  current = null;
  if (last) closeQuietly(last.socket);
}

/**
 * Makes sure that the page hears of an organization's changes. It does not reconnect by itself:
 * every sync step calls this again.
 */
export function ensureRealtime(options: {
  readonly id: string;
  readonly proof: string;
  readonly token: string;
  readonly onChange: () => void;
  readonly onStatus: (text: string) => void;
}): void {
  const { id, proof, token, onChange, onStatus } = options;
  if (current?.id === id && current.proof === proof && isUsable(current.socket)) return;
  closeRealtime();
  const address = channelAddress('/api/realtime');
  if (!address) {
    onStatus('Secure HTTPS is required');
    return;
  }
  let socket: WebSocket;
  try {
    socket = new WebSocket(address);
  } catch {
    onStatus('Realtime unavailable · periodic sync active');
    return;
  }
  current = { socket, id, proof };
  const whileCurrent =
    <Event>(listener: (event: Event) => void) =>
    (event: Event): void => {
      if (current?.socket === socket) listener(event);
    };
  socket.addEventListener(
    'open',
    whileCurrent(() => socket.send(JSON.stringify({ type: 'subscribe', id, proof, token }))),
  );
  socket.addEventListener(
    'message',
    whileCurrent<MessageEvent>(({ data }) => {
      const { type, total } = frameFields(data) ?? {};
      if (type === 'subscribed') onStatus(REALTIME_CONNECTED);
      if (type === 'changed') onChange();
      if (type === 'subscribed' || total === MESSAGE_NOTICE) messageListener();
    }),
  );
  socket.addEventListener(
    'close',
    whileCurrent(() => {
      current = null;
      onStatus('Realtime disconnected · periodic sync active');
    }),
  );
}
