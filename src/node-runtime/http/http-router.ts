import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { json, type RouteFamily } from '../common/http.js';
import { isRefusal, refusal } from '../common/refusal.js';
import type { RouteTable } from './route-table.js';

export interface RouterOptions {
  readonly table?: RouteTable;
  /** Asked in this order; the first that answers owns the request. */
  readonly families: readonly RouteFamily[];
  readonly serveStatic: (response: ServerResponse, url: URL) => Promise<void>;
  readonly logError?: (error: unknown) => void;
}

function requestUrl(request: IncomingMessage): URL {
  try {
    // The target is joined as text: resolved against a base, "//x" would name another host.
    return new URL(`http://node${request.url ?? ''}`);
  } catch {
    throw refusal(400, 'Invalid request target');
  }
}

/** A refusal is somebody else's mistake and needs a line; anything else needs its whole story. */
const logToConsole = (error: unknown): void =>
  console.error(isRefusal(error) ? `Refused: ${error.status} ${error.message}` : error);

/** The node's one request handler: the API's route families, and the pages for everything else. */
export function createRequestHandler({
  table,
  families,
  serveStatic,
  logError = logToConsole,
}: RouterOptions): RequestListener {
  async function route(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = requestUrl(request);
    if (!url.pathname.startsWith('/api/')) {
      if (request.method !== 'GET') throw refusal(405, 'Method not allowed');
      await serveStatic(response, url);
      return;
    }
    const found = table?.find(request, url);
    if (table && found) return table.answer(found, request, response, url);
    for (const family of families) if (await family(request, response, url)) return;
    throw refusal(404, 'Unknown endpoint');
  }

  return (request, response) => {
    route(request, response).catch((error: unknown) => {
      logError(error);
      if (response.headersSent) {
        response.destroy();
        return;
      }
      const known = isRefusal(error);
      json(response, known ? error.status : 500, { error: known ? error.message : 'Server error' });
    });
  };
}
