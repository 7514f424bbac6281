import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { codeOf, REFUSAL_HEADER } from '../../public/common/refusal-codes.js';
import { json } from '../common/http.js';
import { logFailure } from '../common/log.js';
import { isRefusal, refusal } from '../common/refusal.js';
import { createRepeatedRequests } from './repeated-requests.js';
import type { FoundRoute, RouteTable } from './route-table.js';

/**
 * Browsers and gateways wait for an answer before they send the next request over the same connection. Whoever
 * doesn't could fill the memory with requests over a single one.
 */
export const MOST_UNANSWERED = 20;

interface RouterOptions {
  /** The API; without it, only pages are served. */
  readonly table?: RouteTable;
  readonly serveStatic: (response: ServerResponse, url: URL) => Promise<void>;
  readonly logError?: (line: string, error?: unknown) => void;
}

export type RequestHandler = ReturnType<typeof createRequestHandler>;

/**
 * Reads a request's target. A URL leaves out `x/..` and whatever follows a `#`, and takes a backslash for a
 * slash. A gateway that guards a path by its name may see another path there, and let the request pass, so
 * only a path that stays as it was sent is served. Browsers send no other.
 */
function requestUrl({ url: target = '' }: IncomingMessage): URL {
  // The target is joined as text: resolved against a base, "//x" would name another host.
  const url = URL.canParse(`http://node${target}`) && new URL(`http://node${target}`);
  if (!url) throw refusal(400, 'Invalid request target');
  if (url.pathname !== target.split('?', 1)[0]) throw refusal(403, 'Invalid path');
  return url;
}

/**
 * Describes a request for a log line, without its own path, query and headers, which may hold a
 * secret.
 */
function describe(request: IncomingMessage, found: FoundRoute | null): string {
  const organizationId = found?.ids.organizationId;
  const where = found?.route.path ?? '(no route)';
  return `${request.method} ${where}${organizationId ? ` organization=${organizationId}` : ''}`;
}

/** The node's one request handler: the route table for the API, and the pages for everything else. */
export function createRequestHandler({ table, serveStatic, logError = logFailure }: RouterOptions) {
  const running = new Set<Promise<void>>();
  const serveOnce = createRepeatedRequests();
  const unanswered = new WeakMap<Socket, number>();

  function fail(response: ServerResponse, call: string, error: unknown): void {
    const known = isRefusal(error);
    // A refusal is somebody else's mistake and needs a line; anything else needs its stack. Where a
    // damaged file is the reason, whoever runs the node has to know which one.
    if (known) {
      const message = error.message.replace(/\s+/g, ' ');
      const file = 'path' in error ? `: ${String(error.path)}` : '';
      const reason = typeof error.cause === 'string' ? ` (${error.cause})` : '';
      logError(`Refused: ${call} ${error.status} ${message}${reason}${file}`);
    } else logError(`Failed: ${call} 500`, error);
    if (response.headersSent) response.destroy();
    else if (known) {
      const code = codeOf(error);
      if (code) response.setHeader(REFUSAL_HEADER, code);
      json(response, error.status, { error: error.message });
    } else json(response, 500, { error: 'Server error' });
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    let found: FoundRoute | null = null;
    try {
      const url = requestUrl(request);
      if (url.pathname.startsWith('/api/')) {
        found = (await table?.find(request, url)) ?? null;
        if (!table || !found) throw refusal(404, 'Unknown endpoint');
        await table.answer(found, request, response, url);
      } else {
        if (request.method !== 'GET') throw refusal(405, 'Method not allowed');
        await serveStatic(response, url);
      }
    } catch (error) {
      fail(response, describe(request, found), error);
    }
  }

  const listener: RequestListener = (request, response) => {
    const { socket } = request;
    const waiting = (unanswered.get(socket) ?? 0) + 1;
    if (waiting > MOST_UNANSWERED) {
      socket.destroy();
      return;
    }
    unanswered.set(socket, waiting);
    response.once('close', () => unanswered.set(socket, (unanswered.get(socket) ?? 1) - 1));
    const serving = serveOnce(request, response, () => serve(request, response)).finally(() =>
      running.delete(serving),
    );
    running.add(serving);
  };
  return Object.assign(listener, {
    /** Completes when the requests that are being served now have ended. */
    settled: () => Promise.all(running),
  });
}
