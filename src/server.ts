// The composition root: it wires and does nothing else. The order of a start stands here, and what
// each step is made of in `server/`.

import { createServer } from 'node:http';
import { join, resolve } from 'node:path';
import { holdDataFolder } from './node-runtime/common/data-folder.js';
import { hasErrorCode } from './node-runtime/common/files.js';
import { INSTALLATION_ROOT } from './node-runtime/common/installation.js';
import { createLifecycle, type Lifecycle } from './node-runtime/common/lifecycle.js';
import { notePort } from './node-runtime/common/listeners.js';
import { logFailure } from './node-runtime/common/log.js';
import { isMainModule } from './node-runtime/common/main-module.js';
import { isRefusal } from './node-runtime/common/refusal.js';
import { type Environment, readSetting } from './node-runtime/common/settings.js';
import { createRequestHandler } from './node-runtime/http/http-router.js';
import { listen, stopListening } from './node-runtime/http/listen.js';
import { createRouteTable } from './node-runtime/http/route-table.js';
import { createStaticFiles } from './node-runtime/http/static-files.js';
import { clearLeftovers } from './node-runtime/telk-runtime/org-key-rotation/leftovers.js';
import { findMissingFiles } from './node-runtime/workspace/data-check/missing-files.js';
import { startInspection } from './node-runtime/workspace/data-check/room-inspection.js';
import {
  assertNoPendingOrgKeyRotations,
  refusePendingOrgKeyRotations,
} from './node-runtime/workspace/key-rotation/pending.js';
import { assembleCore } from './server/core.js';
import { listRoutes } from './server/routes.js';
import { assembleServices } from './server/services.js';
import { startTimers } from './server/timers.js';

/** Without a port in its address, a request doesn't count as the owner's own. */
const NAMELESS_PORT = 80;
/** For the largest document on the slowest line for which the pages wait. */
const LONGEST_UPLOAD_MS = 25 * 60_000;
/**
 * Longer than gateways keep a connection that nobody uses. A request that they send over one while the node
 * closes it is lost.
 */
const LONGEST_IDLE_MS = 3 * 60_000;
/** When those who waited for the node have been served. */
const INSPECTION_AFTER_MS = 10_000;

export type RunningNode = Awaited<ReturnType<typeof startNode>>;

async function assemble(environment: Environment, lifecycle: Lifecycle) {
  const { onClose } = lifecycle;
  const port = readSetting('PORT', environment);
  const host = readSetting('HOST', environment);

  // The data folder. From here on this process is its only writer.
  const root = resolve(
    readSetting('COLLAB_DATA_DIR', environment) || join(INSTALLATION_ROOT, 'data'),
  );
  onClose(await holdDataFolder(root));
  // An organization that is only half under its new key must never be served.
  await assertNoPendingOrgKeyRotations(root);
  await clearLeftovers(root);
  const missingFiles = await findMissingFiles(root);

  const server = createServer({
    requestTimeout: LONGEST_UPLOAD_MS,
    keepAliveTimeout: LONGEST_IDLE_MS,
  });
  const core = assembleCore(root, environment, server, lifecycle);
  const services = await assembleServices(core, lifecycle);
  await services.recover();

  const table = createRouteTable(listRoutes(core, services), {
    ...core.accounts,
    ...core.ownerLocal,
  });
  const serveStatic = createStaticFiles(join(INSTALLATION_ROOT, 'public'));
  const handler = createRequestHandler({ table, serveStatic });
  await notePort(root, port);
  onClose(() => stopListening(server, handler));
  const listening = await listen(server, handler, { port, host });
  // A rotation may have begun since the first look. One that begins from now on finds this
  // listener. Nothing may be awaited in between: the first request could be answered.
  refusePendingOrgKeyRotations(root);
  console.log(`Wovent collaboration node: http://${host}:${listening}`);
  if (listening === NAMELESS_PORT && core.ownerLocal.localOnly()) {
    logFailure(
      `With PORT=${NAMELESS_PORT} nobody can ask an AI employee: browsers leave this port out of the address. Choose another one, such as 4173.`,
    );
  }
  const known = new Set<string>();
  const warn = (line: string): void => {
    if (!known.has(line)) logFailure(line);
    known.add(line);
  };
  missingFiles.forEach(warn);
  onClose(startInspection(root, INSPECTION_AFTER_MS, warn));

  const stopContinuity = startTimers(core, services, lifecycle);
  // What is registered last is stopped first. Running ticks and requests wait for a model call,
  // which this ends. The continuity host is stopped at the same time, or its tick would go on to
  // the next piece of work.
  onClose(() => Promise.all([stopContinuity(), services.stopWork()]));

  return {
    port: listening,
    /** The whole API, in the order in which its rows are tried. Loads every service. */
    routes: table.rows,
    /** Stops everything that the node has started and gives its data folder back. */
    close: lifecycle.close,
  };
}

/** Starts the whole node; completes when it listens. A start that fails leaves nothing running. */
export async function startNode(environment: Environment = process.env) {
  const lifecycle = createLifecycle();
  try {
    return await assemble(environment, lifecycle);
  } catch (error) {
    await lifecycle.close();
    throw error;
  }
}

/** What an operator reads when the node can't start. Only an unforeseen error needs its stack. */
function failureText(error: unknown): unknown {
  if (hasErrorCode(error, 'EADDRINUSE')) {
    return 'Another program uses this port; is Wovent running already? If not, choose another one with the setting PORT. The file docs/settings.md says how.';
  }
  // The system's own errors already name their file in the message. Others don't, so it is added
  // here.
  if (error instanceof Error && 'path' in error && !('syscall' in error)) {
    return `${String(error.path)} can't be used: ${error.message}`;
  }
  return isRefusal(error) ? error.message : error;
}

/** Runs the node as this process, until that is ended from outside. */
export async function runNode(): Promise<void> {
  // A log that can't be written, such as a file on a full disk, would otherwise end the node for everybody.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
  try {
    await startNode();
  } catch (error) {
    logFailure(failureText(error));
    process.exit(1);
  }
}

if (isMainModule(import.meta.url)) await runNode();
