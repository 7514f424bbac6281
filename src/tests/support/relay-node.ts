// The relay and the live channels as a node has them, with members that tests admit and remove. Run
// as a program it is a node that can be killed: `relay-node.js <data root> <organization key>`.

import { randomUUID } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import type { WorkspacePrincipal } from '../../node-runtime/accounts/auth-service/principals.js';
import type { AuthService } from '../../node-runtime/accounts/auth-service.js';
import {
  openEnvelope,
  organizationKey,
  roomProof,
  sealOperation,
} from '../../node-runtime/common/envelopes.js';
import { makeScratchFolder, removeFolder } from '../../node-runtime/common/files.js';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import { refusal } from '../../node-runtime/common/refusal.js';
import { createRequestHandler } from '../../node-runtime/http/http-router.js';
import { createStaticFiles } from '../../node-runtime/http/static-files.js';
import {
  attachNodeTransfer,
  type NodeTransfer,
} from '../../node-runtime/workspace/node-transfer.js';
import { attachRealtime } from '../../node-runtime/workspace/realtime.js';
import { createWorkspaceRelay } from '../../node-runtime/workspace/workspace-relay.js';
import {
  createWorkspaceRooms,
  type WorkspaceRooms,
} from '../../node-runtime/workspace/workspace-rooms.js';
import { isOwnerOrAdmin } from '../../public/common/roles.js';
import type { OperationEnvelope } from '../../public/log/crypto.js';
import { tableOf } from './route-table.js';

export const ORGANIZATION = 'a1b2c3d4-2222-4333-8444-555555555555';

export interface Reply {
  readonly status: number;
  readonly body: Record<string, unknown>;
}

export interface RelayNode {
  readonly address: string;
  readonly rooms: WorkspaceRooms;
  readonly transfer: NodeTransfer;
  readonly notices: readonly (readonly [string, number])[];
  /** Who is a member now, and as what. */
  readonly members: Map<string, WorkspacePrincipal['organizationRole']>;
  close(): Promise<void>;
}

/** A member's session token. Without an account's id, the relay takes their name for it. */
export const tokenOf = (name: string, userId = ''): string =>
  `${name}_${userId.replaceAll('-', '')}`.padEnd(43, '-');

/** Seals the room anew, as the removal of a member does. Who wrote what stays. */
export async function rekeyRoom({ rooms }: RelayNode, from: Buffer, to: Buffer): Promise<void> {
  const { messages = [] } = (await rooms.readRoom(ORGANIZATION)) ?? {};
  const resealed = messages.map((each) =>
    Object.assign({}, each, sealOperation(to, JSON.parse(openEnvelope(from, each)))),
  );
  await rooms.writeRoom(ORGANIZATION, { proof: roomProof(to), messages: resealed });
}

export interface RelayOptions {
  readonly legacy?: boolean;
  /** How long the live channels wait for what should happen soon. */
  readonly patienceMs?: number;
  readonly now?: () => number;
}

export async function startRelayNode(
  root: string,
  currentKey: () => Buffer,
  options: RelayOptions = {},
): Promise<RelayNode> {
  const { legacy = false, patienceMs = 5000, now = Date.now } = options;
  const rooms = createWorkspaceRooms(root);
  const notices: [string, number][] = [];
  const members: RelayNode['members'] = new Map([['anna', 'editor']]);
  const authorizeWorkspace: AuthService['authorizeWorkspace'] = async (
    { headers },
    organizationId,
    writing,
  ) => {
    if (legacy) return null;
    const [, name = '', id] = /^Bearer ([^\W_]+)_(\w*)-*$/.exec(headers.authorization ?? '') ?? [];
    const userId = id ? id.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-') : name;
    const organizationRole = members.get(name);
    if (!organizationRole) throw refusal(401, 'Registration or sign-in required');
    if (writing && organizationRole === 'viewer') throw refusal(403, 'Organization access denied');
    return { userId, organizationId, organizationRole };
  };
  const server = createServer();
  const realtime = attachRealtime(server, {
    authorizeWorkspace,
    roomState: rooms.roomState,
    subscribeMs: patienceMs,
    recheckMs: patienceMs,
  });
  const transfer = attachNodeTransfer(server, { authorizeWorkspace, registerMs: patienceMs, now });
  const relay = createWorkspaceRelay({
    rooms,
    withLock: createQueueLock(),
    notify(organizationId, total) {
      notices.push([organizationId, total]);
      realtime.notify(organizationId, total);
    },
    now: () => Date.parse('2026-03-01T09:30:00Z'),
    authorizeWorkspace,
    currentWorkspaceEncryptionSecret: async () => currentKey(),
    managerIds: async () =>
      [...members].flatMap(([id, role]) => (isOwnerOrAdmin(role) ? [id] : [])),
  });
  server.on(
    'request',
    createRequestHandler({
      table: tableOf([relay]),
      serveStatic: createStaticFiles(fileURLToPath(new URL('../../public', import.meta.url))),
      logError: () => undefined,
    }),
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    rooms,
    transfer,
    notices,
    members,
    close: () =>
      new Promise((resolve) => {
        void realtime.close();
        void transfer.close();
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** Does some work with a relay on a folder of its own, and clears both away. */
export async function withRelayNode(
  currentKey: () => Buffer,
  work: (node: RelayNode, root: string) => Promise<void>,
  options: RelayOptions = {},
): Promise<void> {
  const root = await makeScratchFolder('wovent-relay-');
  const node = await startRelayNode(root, currentKey, options);
  try {
    await work(node, root);
  } finally {
    await node.close();
    await removeFolder(root);
  }
}

/** One request to the relay, as a member's page makes it. */
export async function ask(
  address: string,
  proof: string,
  options: {
    readonly method?: string;
    readonly query?: string;
    readonly member?: string;
    readonly body?: unknown;
    readonly path?: string;
  } = {},
): Promise<Reply> {
  const { query = '', member = 'anna', body, path = `/api/workspaces/${ORGANIZATION}` } = options;
  const response = await fetch(`${address}${path}${query}`, {
    method: options.method ?? (body === undefined ? 'GET' : 'POST'),
    headers: { authorization: `Bearer ${tokenOf(member)}`, 'x-workspace-proof': proof },
    body: body === undefined ? null : typeof body === 'string' ? body : JSON.stringify(body),
  });
  return { status: response.status, body: (await response.json()) as Record<string, unknown> };
}

/** A task's title as its author's device seals it. */
export const sealedTask = (key: Uint8Array, title: string, opId: string = randomUUID()) =>
  sealOperation(key, {
    opId,
    actor: 'device',
    clock: 1,
    entityType: 'task',
    entityId: randomUUID(),
    patch: { title },
  }) satisfies OperationEnvelope;

const [, program, root, secret] = process.argv;
if (program === import.meta.filename && root) {
  const key = organizationKey(secret);
  if (!key) throw new Error('An organization key is needed');
  const { address } = await startRelayNode(root, () => key);
  console.log(address, roomProof(key));
}
