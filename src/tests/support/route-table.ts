import { createServer } from 'node:http';
import type { TestContext } from 'node:test';
import { createRequestHandler } from '../../node-runtime/http/http-router.js';
import { listen, stopListening } from '../../node-runtime/http/listen.js';
import type { Route } from '../../node-runtime/http/route.js';
import { createRouteTable, type Gatekeepers } from '../../node-runtime/http/route-table.js';

const unexpected = (): never => {
  throw new Error('The test gave no gatekeeper for this guard');
};

/** A table of some rows alone, with the gatekeepers that their guards need. */
export const tableOf = (routes: readonly Route[], gatekeepers: Partial<Gatekeepers> = {}) =>
  createRouteTable(routes, {
    authorizeAIManager: unexpected,
    authorizePrivateVault: unexpected,
    localOwnerRequest: unexpected,
    signedInUserId: async ({ headers }) => headers.authorization ?? '',
    ...gatekeepers,
  });

/** Serves one row alone until the test ends. */
export async function serveRow(t: TestContext, row: Route, gatekeepers: Partial<Gatekeepers> = {}) {
  const handler = createRequestHandler({
    table: tableOf([row], gatekeepers),
    serveStatic: async () => undefined,
    logError: () => undefined,
  });
  const server = createServer();
  const port = await listen(server, handler, { port: 0, host: '127.0.0.1' });
  t.after(() => stopListening(server, handler));
  return { server, handler, port };
}
