// A browser whose connection breaks off before the answer comes sends the same request again by itself,
// up to several times, and no page hears of it. One press would found several organizations. So each call
// of a page that changes something has a name of its own, and is carried out once: the copies get the
// answer of the first.

import type { IncomingMessage, ServerResponse } from 'node:http';
import { CALL_HEADER } from '../../public/common/call-header.js';

/** A browser sends a request again at once. */
const MOST_REMEMBERED = 1000;
/**
 * Three AI services have written an answer of this length, in a script whose letters take three bytes. Whoever asks again
 * for a lost one would pay for them twice.
 */
const LONGEST_ANSWER = 64 * 1024;
/** What AI services have answered is remembered apart: members send a thousand other calls within minutes. */
const PAID_PATH = '/api/ai-bridge/';

interface Answer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string | number>>;
  readonly body: Buffer;
}

/** Keeps what is written into a response, whether or not anybody is still there to get it. */
function record(response: ServerResponse): () => Answer | undefined {
  const writeHead = response.writeHead.bind(response);
  const write = response.write.bind(response);
  const end = response.end.bind(response);
  const parts: Buffer[] = [];
  let head: Pick<Answer, 'status' | 'headers'> | undefined;
  let length = 0;
  let hasEnded = false;
  const keep = (part: unknown): void => {
    if (typeof part !== 'string' && !(part instanceof Uint8Array)) return;
    length += Buffer.byteLength(part);
    // Anybody could have hundreds of large files sent, and read them slowly.
    if (length > LONGEST_ANSWER) parts.length = 0;
    else parts.push(Buffer.from(part as string));
  };
  Object.assign(response, {
    writeHead(status: number, headers: Answer['headers'] = {}) {
      head = { status, headers };
      return writeHead(status, headers);
    },
    write(part: string | Uint8Array, ...rest: []) {
      keep(part);
      return write(part, ...rest);
    },
    end(part?: string | Uint8Array, ...rest: []) {
      keep(part);
      hasEnded = true;
      return end(part, ...rest);
    },
  });
  return () => {
    const isWhole = hasEnded && length <= LONGEST_ANSWER;
    return head && isWhole ? { ...head, body: Buffer.concat(parts) } : undefined;
  };
}

export function createRepeatedRequests() {
  const paid = new Map<string, Promise<Answer | undefined>>();
  const others: typeof paid = new Map();

  /** Serves a request, unless it is the copy of one that was served to its end. */
  return async function serveOnce(
    request: IncomingMessage,
    response: ServerResponse,
    serve: () => Promise<void>,
  ): Promise<void> {
    const { [CALL_HEADER]: id, authorization } = request.headers;
    // What is only read can be read again. Strangers could have a thousand of the page's files remembered.
    if (typeof id !== 'string' || request.method === 'GET') return serve();
    const name = [id, request.method, request.url, authorization].join(' ');
    const earlier = request.url?.startsWith(PAID_PATH) ? paid : others;
    const former = earlier.get(name);
    const answerOnce = async (): Promise<Answer | undefined> => {
      const answer = await former;
      if (answer) {
        response.writeHead(answer.status, answer.headers).end(answer.body);
        return answer;
      }
      const recorded = record(response);
      await serve();
      const given = recorded();
      // Of a request that broke off halfway, or that failed, nothing may have been done. Strangers could have a thousand
      // refusals remembered.
      return request.complete && given && given.status < 400 ? given : undefined;
    };
    // Each copy waits for the one before it, so that of several only one tries again.
    const answered = answerOnce();
    earlier.set(name, answered);
    const [oldest = ''] = earlier.keys();
    if (earlier.size > MOST_REMEMBERED) earlier.delete(oldest);
    if (!(await answered) && earlier.get(name) === answered) earlier.delete(name);
  };
}
