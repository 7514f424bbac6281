// How long a page waits for the node. A computer that has slept, or a line that broke without a word,
// leaves requests that nobody will ever answer, and whatever waits for one would wait for good.

const USUAL_MS = 60_000;
/** After so long, a request that only reads is sent again: the first one may have been lost. */
const READ_AGAIN_AFTER_MS = 30_000;
/**
 * An AI employee's tests and answer may take the node four minutes, and outside providers answer one
 * after the other. The gateway that our instructions set up gives up after ten.
 */
const AI_WORK_MS = 15 * 60_000;
const AI_WORK = /^\/api\/ai(?:-bridge)?\//;
/** The slowest line on which a file still gets through, such as a phone's in the countryside. */
const SLOWEST_BYTES_PER_MS = 10;
/** A document of the largest size. */
const LARGEST_BYTES = 12 * 1024 * 1024;

export const isOverdue = (error: unknown): boolean =>
  error instanceof DOMException && error.name === 'TimeoutError';

export const onlyReads = ({ method = 'GET' }: RequestInit): boolean => method === 'GET';

function sizeOf(body: RequestInit['body']): number {
  if (typeof body === 'string') return body.length;
  if (body instanceof Blob) return body.size;
  return body instanceof ArrayBuffer || ArrayBuffer.isView(body) ? body.byteLength : 0;
}

/** How long the node may take to begin its answer to a request that changes something. */
const limitOf = (path: string, { body }: RequestInit): number =>
  (AI_WORK.test(path) ? AI_WORK_MS : USUAL_MS) + sizeOf(body) / SLOWEST_BYTES_PER_MS;

/** How long the rest of an answer may take. Where a gateway hides its length, it may be a document. */
function restOf({ headers }: Response): number {
  const length = headers.get('content-length');
  return USUAL_MS + (length === null ? LARGEST_BYTES : Number(length)) / SLOWEST_BYTES_PER_MS;
}

/** One request, which fails when its answer doesn't begin within the limit, or then doesn't end. */
async function ask(path: string, init: RequestInit, limitMs: number): Promise<Response> {
  const overdue = new AbortController();
  const giveUp = (): void => overdue.abort(new DOMException('No answer in time', 'TimeoutError'));
  const timer = setTimeout(giveUp, limitMs);
  const request = fetch(path, { ...init, signal: overdue.signal });
  const response = await request.finally(() => clearTimeout(timer));
  // It stays set, since nothing tells when the caller has read the whole answer. Then it does nothing.
  setTimeout(giveUp, restOf(response));
  return response;
}

export async function askPatiently(path: string, init: RequestInit): Promise<Response> {
  if (!onlyReads(init)) return ask(path, init, limitOf(path, init));
  try {
    return await ask(path, init, READ_AGAIN_AFTER_MS);
  } catch (error) {
    if (!isOverdue(error)) throw error;
    return ask(path, init, USUAL_MS);
  }
}
