// How the node calls another service: one POST of JSON that follows no redirect, ends at its time-out
// wherever it stands, and reads no more than a limit. Statuses and texts are each caller's own.

import { parseJson } from '../../public/common/text.js';
import { afterWaking } from './awake-time.js';

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export interface OutgoingCall {
  readonly url: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body: unknown;
  /**
   * The limit for the whole exchange, including the time in which the answer is read. The time in
   * which the computer sleeps doesn't count: a service on the same machine slept too.
   */
  readonly timeoutMs: number;
  readonly mostBytes: number;
  readonly signal?: AbortSignal | undefined;
  readonly fetch?: Fetch | undefined;
}

/** What a service answers that is starting, overloaded, or behind a gateway that can't reach it. */
export const PASSING_STATUSES: ReadonlySet<number> = new Set([408, 502, 503, 504]);

interface AnswerBody {
  /** Undefined when there is a failure. */
  readonly value?: unknown;
  readonly failure?: 'too-large' | 'not-json' | 'broken-off' | 'timeout';
}

export interface OutgoingAnswer extends AnswerBody {
  readonly status: number;
  /** Whether the status is one of 200 to 299. */
  readonly ok: boolean;
}

export const isTimeout = (error: unknown): boolean =>
  error instanceof Error && error.name === 'TimeoutError';

async function readAnswer(
  response: Response,
  mostBytes: number,
  signal: AbortSignal,
): Promise<AnswerBody> {
  // The signal that `fetch` was given is not enough: where redirects are refused, Node forgets it at
  // the first garbage collection after the status (nodejs/undici#4627).
  const body = response.body?.pipeThrough(new TransformStream<Uint8Array, Uint8Array>(), {
    signal,
  });
  const parts: Uint8Array[] = [];
  let length = 0;
  try {
    for await (const part of body ?? []) {
      length += part.length;
      if (length > mostBytes) return { failure: 'too-large' };
      parts.push(part);
    }
  } catch (error) {
    return { failure: isTimeout(error) ? 'timeout' : 'broken-off' };
  }
  const value = parseJson(new TextDecoder().decode(Buffer.concat(parts)));
  return value === undefined ? { failure: 'not-json' } : { value };
}

/**
 * Completes once a status has arrived, whatever became of the body. Fails when there is no connection,
 * on a redirect, when the time-out passes before the status (`isTimeout`), and when the signal fires.
 */
export async function postJson(call: OutgoingCall): Promise<OutgoingAnswer> {
  const { url, headers, body, timeoutMs, mostBytes, signal, fetch: send = fetch } = call;
  signal?.throwIfAborted();
  const exchange = new AbortController();
  const abort = (): void => exchange.abort(signal?.reason);
  const forgetLimit = afterWaking(timeoutMs, () =>
    exchange.abort(new DOMException('No answer within the timeout', 'TimeoutError')),
  );
  signal?.addEventListener('abort', abort);
  try {
    const response = await send(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
      // A redirect would carry the request to a host that nobody approved.
      redirect: 'error',
      signal: exchange.signal,
    });
    const answer = await readAnswer(response, mostBytes, exchange.signal);
    signal?.throwIfAborted();
    return { status: response.status, ok: response.ok, ...answer };
  } finally {
    forgetLimit();
    signal?.removeEventListener('abort', abort);
  }
}
