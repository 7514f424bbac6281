// The only door from a page to its program. It decides nothing: each handler checks who is asking.

import { OUTPUT_PEAK_EVENT, type RecognizerEvent } from '../public/common/desktop-bridge.js';
import { CHANNEL_TABLE } from './channel-table.js';

/** The browser puts a function of this name on every global scope; what it is given arrives here. */
export const BRIDGE_BINDING = 'woventBridgeBinding';
const INBOX = 'wovent.desktop.inbox';

/** A request with its number, or a wish for a new window. */
type ToProgram =
  | { readonly id: number; readonly channel: string; readonly argument: unknown }
  | { readonly wish: 'window'; readonly address: string };

export type ToPage =
  | { readonly id: number; readonly result?: unknown; readonly base64?: string }
  | { readonly id: number; readonly error: string }
  | { readonly channel: string; readonly value: unknown };

type Pushed = Readonly<Record<string, unknown>>;

/** Runs in every document before the page's own scripts, so it refers to nothing around it. */
function installBridge(
  table: typeof CHANNEL_TABLE,
  names: { readonly binding: string; readonly inbox: string; readonly peakEvent: string },
): void {
  const binding = Reflect.get(globalThis, names.binding) as (message: string) => void;
  Reflect.deleteProperty(globalThis, names.binding);
  const send = (message: ToProgram): void => binding(JSON.stringify(message));

  // Left to the browser, a window would flash up before the program can close it.
  window.open = (address = '') => {
    send({ wish: 'window', address: new URL(address, location.href).href });
    return null;
  };
  if (window !== window.top) return;

  const waiting = new Map<number, (answer: ToPage) => void>();
  const subscribers = new Set<{ channel: string; take(value: Pushed): void }>();
  let lastId = 0;

  async function request(channel: string, argument?: unknown): Promise<unknown> {
    const id = ++lastId;
    send({ id, channel, argument });
    const answer = await new Promise<ToPage>((resolve) => waiting.set(id, resolve));
    waiting.delete(id);
    if ('error' in answer) throw new Error(answer.error);
    if ('base64' in answer) return Uint8Array.from(atob(answer.base64), (one) => one.charCodeAt(0));
    return 'result' in answer ? answer.result : undefined;
  }

  function receive(message: ToPage): void {
    if ('id' in message) return waiting.get(message.id)?.(message);
    for (const { channel, take } of subscribers) {
      // Each subscriber runs in a task of its own, so that an error in one doesn't keep the message
      // from the others.
      if (channel === message.channel) queueMicrotask(() => take(Object(message.value) as Pushed));
    }
  }

  const subscription =
    (channel: string, read: (pushed: Pushed) => boolean | RecognizerEvent | null) =>
    (listener: unknown) => {
      if (typeof listener !== 'function') return () => {};
      const subscriber = {
        channel,
        take(pushed: Pushed): void {
          const value = read(pushed);
          if (value !== null) listener(value);
        },
      };
      subscribers.add(subscriber);
      return () => void subscribers.delete(subscriber);
    };

  const cut = (value: unknown, length: number): string =>
    (typeof value === 'string' ? value : (JSON.stringify(value ?? undefined) ?? '')).slice(
      0,
      length,
    );
  const subscriptions = {
    onHudState: subscription(table.pushes.onHudState, ({ opened }) => Boolean(opened)),
    onASREvent: subscription(table.pushes.onASREvent, (pushed) =>
      typeof pushed.event === 'string'
        ? {
            event: pushed.event,
            text: cut(pushed.text, 1800),
            confidence: Number(pushed.confidence) || 0,
            error_type: cut(pushed.error_type, 80),
          }
        : null,
    ),
  };

  for (const [name, channels] of Object.entries(table.requests)) {
    const operations = Object.entries(channels).map(([operation, channel]) => [
      operation,
      (argument?: unknown) => request(channel, argument),
    ]);
    const offer = {
      ...Object.fromEntries(operations),
      ...(name === 'VeskDesktop' && subscriptions),
    };
    Object.defineProperty(globalThis, name, { value: Object.freeze(offer), enumerable: true });
  }
  Object.defineProperty(globalThis, Symbol.for(names.inbox), { value: receive });
  document.addEventListener(names.peakEvent, (event) => {
    request(table.outputPeak, (event as CustomEvent).detail).catch(() => {});
  });
}

const NAMES = { binding: BRIDGE_BINDING, inbox: INBOX, peakEvent: OUTPUT_PEAK_EVENT };

export const BRIDGE_SCRIPT = `(${String(installBridge)})(${JSON.stringify(CHANNEL_TABLE)}, ${JSON.stringify(NAMES)})`;

/** The function that takes a `ToPage` message in a page. */
export const DELIVERY = `(message) => globalThis[Symbol.for('${INBOX}')]?.(message)`;
