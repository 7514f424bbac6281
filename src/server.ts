// The composition root: settings, services in their order, listening. It wires and does nothing
// else. A later service is a line among the services, and one among the routes when it has any.

import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { createAccountRoutes } from './node-runtime/accounts/account-routes.js';
import { createAuthService } from './node-runtime/accounts/auth-service.js';
import { createOrgLogoStore } from './node-runtime/accounts/logo-store.js';
import { hasErrorCode } from './node-runtime/common/files.js';
import { createOwnerLocalRule } from './node-runtime/common/http.js';
import { INSTALLATION_ROOT } from './node-runtime/common/installation.js';
import { notePort } from './node-runtime/common/listeners.js';
import { isMainModule } from './node-runtime/common/main-module.js';
import { createQueueLock } from './node-runtime/common/queue-lock.js';
import { isRefusal } from './node-runtime/common/refusal.js';
import { type Environment, readSetting } from './node-runtime/common/settings.js';
import { createDocumentStore } from './node-runtime/documents/document-store.js';
import { healthRoute } from './node-runtime/http/health.js';
import { createRequestHandler } from './node-runtime/http/http-router.js';
import type { Route } from './node-runtime/http/route.js';
import { createRouteTable } from './node-runtime/http/route-table.js';
import { createStaticFiles } from './node-runtime/http/static-files.js';
import { createMeetingIceRoute } from './node-runtime/messenger/meeting-ice.js';
import {
  assertNoPendingOrgKeyRotations,
  refusePendingOrgKeyRotations,
} from './node-runtime/telk-runtime/org-key-rotation.js';
import { attachNodeTransfer } from './node-runtime/workspace/node-transfer.js';
import { attachRealtime } from './node-runtime/workspace/realtime.js';
import { createWorkspaceRelay } from './node-runtime/workspace/workspace-relay.js';
import { createWorkspaceRooms } from './node-runtime/workspace/workspace-rooms.js';

export interface RunningNode {
  readonly port: number;
  /** Ends every connection and stops listening. */
  close(): Promise<void>;
}

/** Starts the whole node; completes when it listens. */
export async function startNode(environment: Environment = process.env): Promise<RunningNode> {
  const dataRoot = resolve(
    readSetting('COLLAB_DATA_DIR', environment) || join(INSTALLATION_ROOT, 'data'),
  );
  // An organization that is only half under its new key must never be served.
  await assertNoPendingOrgKeyRotations(dataRoot);
  const port = readSetting('PORT', environment);
  const host = readSetting('HOST', environment);

  const { localOwnerRequest } = createOwnerLocalRule(host, environment);

  const withLock = createQueueLock();
  const rooms = createWorkspaceRooms(dataRoot);
  const accounts = createAuthService(dataRoot, { environment });
  const documents = createDocumentStore(
    dataRoot,
    accounts.authorizeDocumentService,
    accounts.authorizePrivateVault,
  );
  const logos = createOrgLogoStore({ root: dataRoot, principal: accounts.authorizePrivateVault });

  const server = createServer();
  const realtime = attachRealtime(server, { ...accounts, roomState: rooms.roomState, environment });
  const transfer = attachNodeTransfer(server, accounts);

  const routes: readonly Route[] = [];

  server.on(
    'request',
    createRequestHandler({
      table: createRouteTable(routes, { ...accounts, localOwnerRequest }),
      families: [
        healthRoute,
        createMeetingIceRoute({ authorize: accounts.authorizePrivateVault, environment }),
        documents.handle,
        logos.handle,
        createAccountRoutes(accounts.handle),
        createWorkspaceRelay({ ...accounts, rooms, withLock, notify: realtime.notify }),
      ],
      serveStatic: createStaticFiles(join(INSTALLATION_ROOT, 'public')),
    }),
  );

  const close = async (): Promise<void> => {
    realtime.close();
    transfer.close();
    server.close();
    server.closeAllConnections();
    await once(server, 'close');
  };

  await notePort(dataRoot, port);
  server.listen(port, host);
  await once(server, 'listening');
  try {
    // A rotation may have begun since the first look. One that begins from now on finds this
    // listener. Nothing may be awaited in between: the first request could be answered.
    refusePendingOrgKeyRotations(dataRoot);
  } catch (error) {
    await close();
    throw error;
  }
  const { port: listening } = server.address() as AddressInfo;
  console.log(`Wovent collaboration node: http://${host}:${listening}`);
  return { port: listening, close };
}

/** What an operator reads when the node can't start. Only an unforeseen error needs its stack. */
function failureText(error: unknown): unknown {
  if (hasErrorCode(error, 'EADDRINUSE')) {
    return 'Another program uses this port; is Wovent running already?';
  }
  return isRefusal(error) ? error.message : error;
}

/** Runs the node as this process, until that is ended from outside. */
export async function runNode(): Promise<void> {
  try {
    await startNode();
  } catch (error) {
    console.error(failureText(error));
    process.exit(1);
  }
}

if (isMainModule(import.meta.url)) await runNode();
