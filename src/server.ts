// The composition root: settings, services in their order, listening. It wires and does nothing
// else. A later service is a line among the services, and one among the routes when it has any.

import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createAuthService } from './auth-service.js';
import { createDocumentStore } from './document-store.js';
import { createAccountRoutes } from './node-runtime/account-routes.js';
import { hasErrorCode } from './node-runtime/common/files.js';
import { isMainModule } from './node-runtime/common/main-module.js';
import { createQueueLock } from './node-runtime/common/queue-lock.js';
import { type Environment, readSetting } from './node-runtime/common/settings.js';
import { healthRoute } from './node-runtime/health.js';
import { createRequestHandler } from './node-runtime/http-router.js';
import { createOrgLogoStore } from './node-runtime/logo-store.js';
import { createMeetingIceRoute } from './node-runtime/meeting-ice.js';
import { createStaticFiles } from './node-runtime/static-files.js';
import { createWorkspaceRelay } from './node-runtime/workspace-relay.js';
import { createWorkspaceRooms } from './node-runtime/workspace-rooms.js';
import { attachNodeTransfer } from './node-transfer.js';
import { attachRealtime } from './realtime.js';

export interface RunningNode {
  readonly port: number;
  /** Ends every connection and stops listening. */
  close(): Promise<void>;
}

/** Starts the whole node; completes when it listens. */
export async function startNode(environment: Environment = process.env): Promise<RunningNode> {
  const programFolder = dirname(fileURLToPath(import.meta.url));
  const dataRoot = resolve(
    readSetting('COLLAB_DATA_DIR', environment) || join(programFolder, 'data'),
  );
  const port = readSetting('PORT', environment);
  const host = readSetting('HOST', environment);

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

  server.on(
    'request',
    createRequestHandler({
      families: [
        healthRoute,
        createMeetingIceRoute({ authorize: accounts.authorizePrivateVault, environment }),
        documents.handle,
        logos.handle,
        createAccountRoutes(accounts.handle),
        createWorkspaceRelay({ ...accounts, rooms, withLock, notify: realtime.notify }),
      ],
      serveStatic: createStaticFiles(join(programFolder, 'public')),
    }),
  );

  server.listen(port, host);
  await once(server, 'listening');
  const { port: listening } = server.address() as AddressInfo;
  console.log(`Wovent collaboration node: http://${host}:${listening}`);

  return {
    port: listening,
    async close() {
      realtime.close();
      transfer.close();
      server.close();
      server.closeAllConnections();
      await once(server, 'close');
    },
  };
}

if (isMainModule(import.meta.url)) {
  startNode().catch((error: unknown) => {
    const isTaken = hasErrorCode(error, 'EADDRINUSE');
    console.error(isTaken ? 'Another program uses this port; is Wovent running already?' : error);
    process.exit(1);
  });
}
