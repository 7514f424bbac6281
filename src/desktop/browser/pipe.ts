// The browser's debugging protocol over a pair of pipes: JSON messages, each ended by a zero byte.
// Unlike a port, pipes are closed to every other program.

import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { parseJson } from '../../public/common/text.js';

const ANSWER_MS = 45_000;

interface Message {
  readonly id?: number;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
  readonly method?: string;
  readonly params?: { readonly sessionId?: string };
  readonly sessionId?: string;
}

export function connectPipe(toBrowser: Writable, fromBrowser: Readable) {
  const sessions = new Map<string | undefined, { take(message: Message): void; end(): void }>();
  let lastId = 0;

  function openSession(sessionId?: string) {
    const events = new EventEmitter();
    const calls = new Map<number, (answer: Message) => void>();
    const gone = { error: { message: `The ${sessionId ? 'window' : 'browser'} has closed` } };
    sessions.set(sessionId, {
      take(message) {
        if (message.id !== undefined) calls.get(message.id)?.(message);
        else if (message.method) events.emit(message.method, message.params);
      },
      end() {
        sessions.delete(sessionId);
        events.emit('end');
        for (const settle of calls.values()) settle(gone);
      },
    });

    const send = <Result = unknown>(method: string, params: object = {}): Promise<Result> =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        const silence = { error: { message: 'The browser does not answer' } };
        const timer = setTimeout(settle, ANSWER_MS, silence);
        function settle({ result, error }: Message): void {
          clearTimeout(timer);
          calls.delete(id);
          if (error) reject(new Error(error.message));
          else resolve(result as Result);
        }
        if (!sessions.has(sessionId)) return settle(gone);
        calls.set(id, settle);
        toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      });

    return {
      send,
      /**
       * Sends a command without waiting for it. A failure is ignored, since it only means that the page
       * has gone.
       */
      tell: (method: string, params?: object) => void send(method, params).catch(() => undefined),
      /** The listener declares the type of the event's parameters; nothing checks it. */
      on: (event: string, listener: (params: never) => void) =>
        void events.on(event, listener as (params: unknown) => void),
      ended: new Promise<void>((resolve) => events.once('end', resolve)),
    };
  }

  let pending = '';
  fromBrowser.setEncoding('utf8').on('data', (text: string) => {
    const texts = text.split('\0');
    texts[0] = pending + texts[0];
    pending = texts.pop() ?? '';
    for (const message of texts.map((one) => (parseJson(one) ?? {}) as Message)) {
      if (message.method === 'Target.detachedFromTarget') {
        sessions.get(message.params?.sessionId ?? '')?.end();
      } else sessions.get(message.sessionId)?.take(message);
    }
  });
  fromBrowser.on('close', () => {
    for (const session of sessions.values()) session.end();
  });
  // A broken pipe also closes, and that is handled above.
  for (const pipe of [toBrowser, fromBrowser]) pipe.on('error', () => undefined);

  return { browser: openSession(), openSession };
}

/** The browser itself, or one of its pages. */
export type Session = ReturnType<typeof connectPipe>['browser'];
