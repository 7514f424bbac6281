// What every HTTP route of the node shares: reading a body, answering with JSON, and the rules on
// who may call from where.

import type { IncomingMessage, ServerResponse } from 'node:http';
import { isIP } from 'node:net';
import type { Readable } from 'node:stream';
import { parseJson } from '../../public/common/text.js';
import { aborted } from './queue-lock.js';
import { refusal } from './refusal.js';
import { type Environment, readSetting } from './settings.js';
import { receiveBetweenTurns } from './turns.js';

const DEFAULT_BODY_BYTES = 262_144;
const TOO_LARGE = 'Request too large';
/**
 * How much of an oversized body is still received and dropped, so that its sender gets to see the
 * answer.
 */
const DISCARDED_BYTES = 16 * 1024 * 1024;
/** A sender that is silent for so long in the middle of a body has lost its line without a word. */
export const LONGEST_SILENCE_MS = 2 * 60_000;
/**
 * So many parts of a body are joined. The sender decides how long they are, and one with a single byte takes
 * hundreds of them in memory.
 */
const MOST_LOOSE_PARTS = 256;
const LOOPBACK_ADDRESSES = new Set(['127.0.0.1', '::1', '::ffff:127.0.0.1']);
const LOOPBACK_HOST = /^(?:localhost|127\.0\.0\.1|\[::1\]):\d{1,5}$/;
/** What a proxy adds to the requests that it passes on. */
export const FORWARDING_HEADERS = [
  'x-forwarded-for',
  'forwarded',
  'x-forwarded-host',
  'x-forwarded-proto',
  'cf-connecting-ip',
] as const;

/**
 * What a caller has percent-encoded. A text that can't be decoded answers like a fault of the node, but
 * it is the caller's, so the log gets a line with the reason and no stack.
 */
export function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    throw Object.assign(refusal(500, 'Server error'), { cause: 'malformed percent-encoding' });
  }
}

/**
 * The whole of a large body may take long on a slow line. Somebody whose line breaks again and again must
 * not wait as long for the places of their lost uploads, so silence ends one much sooner.
 */
const receiveParts = (
  request: Readable,
  limit: number,
  tooLong: string,
): Promise<readonly Buffer[]> =>
  new Promise((resolve, reject) => {
    const parts: Buffer[] = [];
    let joined = 0;
    let length = 0;
    let silence: NodeJS.Timeout | undefined;
    const awaitMore = (): void => {
      clearTimeout(silence);
      silence = setTimeout(() => request.destroy(), LONGEST_SILENCE_MS);
      silence.unref();
    };
    awaitMore();
    request.on('data', (part: Buffer) => {
      awaitMore();
      // On a fast line, the next parts would come before anybody else has their turn.
      request.pause();
      setImmediate(() => request.resume());
      length += part.length;
      if (length <= limit) {
        parts.push(part);
        if (parts.length - joined >= MOST_LOOSE_PARTS) {
          parts.push(Buffer.concat(parts.splice(joined)));
          joined = parts.length;
        }
        return;
      }
      // Destroying the request would close the connection before the answer is sent.
      parts.length = 0;
      reject(refusal(413, tooLong));
      if (length > limit + DISCARDED_BYTES) request.destroy();
    });
    request.on('end', () => {
      clearTimeout(silence);
      request.off('close', abort);
      resolve(parts);
    });
    // A sender that goes away is no fault of the node, and nobody is left to read the answer.
    const abort = () => {
      clearTimeout(silence);
      reject(aborted());
    };
    request.on('error', abort);
    request.on('close', abort);
    // Whoever has left before this moment isn't announced any more.
    if (request.destroyed) abort();
  });

const lengthOf = (parts: readonly Buffer[]): number =>
  parts.reduce((sum, part) => sum + part.length, 0);

/**
 * Reads a whole body and leaves it in parts, since joining a large one takes its time. Refuses with 413 as soon
 * as the body is longer than the limit. What is done with it has a turn of its own.
 */
export const readBodyParts = (
  request: Readable,
  limit: number,
  tooLong: string,
): Promise<readonly Buffer[]> =>
  receiveBetweenTurns(request, () => receiveParts(request, limit, tooLong), lengthOf);

/** Reads a whole body of moderate size. */
export const readBody = async (
  request: Readable,
  limit = DEFAULT_BODY_BYTES,
  tooLong = TOO_LARGE,
): Promise<Buffer> => Buffer.concat(await readBodyParts(request, limit, tooLong));

/** No page sends anything that is nested so deep. */
const MOST_LEVELS = 100;

/** The place of the quotation mark that ends a JSON string. */
function endOfString(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end !== -1; end = text.indexOf('"', end + 1)) {
    let escapes = 0;
    while (text[end - 1 - escapes] === '\\') escapes += 1;
    if (escapes % 2 === 0) return end;
  }
  return text.length;
}

/** Whether a JSON text has more brackets inside one another than any page sends. */
function isTooDeep(text: string): boolean {
  let levels = 0;
  for (let place = 0; place < text.length; place += 1) {
    const sign = text[place];
    if (sign === '"') place = endOfString(text, place);
    else if (sign === '[' || sign === '{') levels += 1;
    else if (sign === ']' || sign === '}') levels -= 1;
    if (levels > MOST_LEVELS) return true;
  }
  return false;
}

/**
 * Parses what somebody has sent; undefined when it is no JSON. Brackets alone, one in another, would take the node
 * fifty times as long as any other text.
 */
export function parseBody(body: Buffer): unknown {
  const text = body.toString();
  return isTooDeep(text) ? undefined : parseJson(text);
}

/**
 * An escape sequence, by which JSON writes one character: `\u0416`, `\n`. None takes more than six
 * bytes.
 */
const ESCAPED = /\\(?:u[\da-f]{4}|.)/gi;
const MOST_CHARACTER_BYTES = 6;

/**
 * Reads the body of a request that should be JSON. A limit below the default counts characters, as the
 * fields of a form do, so that it allows texts of the same length in every script. From the default
 * on it counts bytes, so that nobody can send several times as much.
 */
export async function readJsonBody(
  request: IncomingMessage,
  limit = DEFAULT_BODY_BYTES,
  tooLong = TOO_LARGE,
): Promise<Buffer> {
  const mostBytes = Math.max(limit, Math.min(limit * MOST_CHARACTER_BYTES, DEFAULT_BODY_BYTES));
  const bytes = await readBody(request, mostBytes, tooLong);
  if (bytes.length > limit && bytes.toString().replace(ESCAPED, '_').length > limit) {
    throw refusal(413, tooLong);
  }
  return bytes;
}

/** Fires when the caller has closed the connection without waiting for the answer. */
export function callerGone(response: ServerResponse): AbortSignal {
  const gone = new AbortController();
  const look = (): void => {
    if (!response.writableFinished) gone.abort();
  };
  if (response.closed) look();
  else response.once('close', look);
  return gone.signal;
}

/** As much of a response as an answer needs. Services that call a route directly collect it here. */
export interface Answering {
  writeHead(status: number, headers: Readonly<Record<string, string | number>>): unknown;
  end(body: string | Uint8Array): unknown;
}

const jsonHeaders = (length: number) => ({
  'content-type': 'application/json; charset=utf-8',
  'content-length': length,
  'cache-control': 'no-store',
});

/** Answers with a text that is already JSON, and forbids caching it. Long parts are not copied. */
export function jsonText(
  response: ServerResponse,
  status: number,
  ...parts: readonly (string | Buffer)[]
): void {
  const length = parts.reduce((sum, part) => sum + Buffer.byteLength(part), 0);
  response.writeHead(status, jsonHeaders(length));
  for (const part of parts) response.write(part);
  response.end();
}

/** The headers of answers that hold one member's own data. */
export const PRIVATE_HEADERS = {
  'cache-control': 'private, no-store',
  'x-content-type-options': 'nosniff',
} as const;

/** Answers with JSON and forbids caching it. */
export function json(
  response: Answering,
  status: number,
  value: unknown,
  headers: Readonly<Record<string, string>> = {},
): void {
  const text = JSON.stringify(value);
  response.writeHead(status, { ...jsonHeaders(Buffer.byteLength(text)), ...headers });
  response.end(text);
}

/** Answers with bytes that are already JSON, and which other answers may share. */
export function jsonBytes(response: Answering, status: number, bytes: Buffer): void {
  response.writeHead(status, jsonHeaders(bytes.length));
  response.end(bytes);
}

/** Whether a request comes from a page of this node, or from no page at all. */
export function isOwnOrigin(request: Pick<IncomingMessage, 'headers'>): boolean {
  const { origin, host } = request.headers;
  if (!origin) return true;
  try {
    return new URL(origin).host === host;
  } catch {
    return false;
  }
}

export const isLoopbackAddress = (address: string | undefined): boolean =>
  address !== undefined && LOOPBACK_ADDRESSES.has(address);

/** Where a request comes from, as far as the node can tell. */
interface Caller {
  readonly headers: IncomingMessage['headers'];
  readonly socket: { readonly remoteAddress?: string | undefined };
}

/** Whether a request comes from the node's own machine and was not passed on by a proxy. */
const isMadeHere = ({ headers, socket }: Caller): boolean =>
  isLoopbackAddress(socket.remoteAddress) && FORWARDING_HEADERS.every((name) => !headers[name]);

const isLoopbackRequest = (request: Caller): boolean =>
  isMadeHere(request) && LOOPBACK_HOST.test(request.headers.host ?? '');

/** Whether an origin's name is one that no name server decides on. */
function hasFixedName(origin: string): boolean {
  const name = URL.canParse(origin) ? new URL(origin).hostname.replace(/^\[|\]$/g, '') : '';
  return name === 'localhost' || isIP(name) !== 0;
}

/**
 * Whether a request comes from the page of another web site. On the node's own machine any site that
 * is open there reaches the node, and can have its own name lead to this machine. The origin is then
 * the node's own by all appearances, but for the name. Such a page can also add what a proxy adds, but
 * no certificate lets it come over HTTPS, as all pages behind a gateway do.
 */
export function isFromOtherSite(request: Caller): boolean {
  const { origin, 'sec-fetch-site': site } = request.headers;
  if (site === 'cross-site') return true;
  if (origin === undefined || !isLoopbackAddress(request.socket.remoteAddress)) return false;
  const cameThroughGateway = !isMadeHere(request) && origin.startsWith('https:');
  return !cameThroughGateway && !hasFixedName(origin);
}

/** Decides what only the owner may do, on the machine where the node runs. */
export function createOwnerLocalRule(host: string, environment?: Environment) {
  const localOnly = (): boolean =>
    !readSetting('WOVENT_GATEWAY_MODE', environment) &&
    (host === '127.0.0.1' || host === 'localhost');
  return {
    /** Whether this node serves its own machine and nothing else. */
    localOnly,
    localOwnerRequest: (request: Caller): boolean => localOnly() && isLoopbackRequest(request),
  };
}
