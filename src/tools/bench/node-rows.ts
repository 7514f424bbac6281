// How fast the node's relay is, against the plain way to move the same bytes.
import { randomBytes, randomUUID, webcrypto } from 'node:crypto';
import { Agent, createServer, get, type RequestListener, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import {
  type OperationEnvelope,
  openEnvelope,
  roomProof,
  sealOperation,
} from '../../node-runtime/common/envelopes.js';
import { createRequestHandler } from '../../node-runtime/http/http-router.js';
import { createRouteTable } from '../../node-runtime/http/route-table.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createWorkspaceRelay } from '../../node-runtime/workspace/workspace-relay.js';
import {
  createWorkspaceRooms,
  type WorkspaceRooms,
} from '../../node-runtime/workspace/workspace-rooms.js';
import { rewrite } from './plain-rewrite.js';
import { compareTimes, nothing, type Row } from './row.js';
import { sampleLog } from './sample-log.js';
import { ROOM_ENVELOPES, sampleOrganization } from './sample-organization.js';

const BATCH_ENVELOPES = 40;

async function listening(handler: RequestListener): Promise<{ server: Server; address: string }> {
  const server = createServer(handler);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return { server, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** One request over a kept connection, as a device sends it; completes with the answer's body. */
function exchange(url: string, options: object, body?: string): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const call = body === undefined ? get(url, options) : request(url, options);
    call.on('error', reject);
    call.on('response', (response) => {
      const chunks: Buffer[] = [];
      response.on('data', (chunk: Buffer) => chunks.push(chunk));
      response.on('error', reject);
      response.on('end', () => {
        if (response.statusCode === 200) resolve(Buffer.concat(chunks));
        else reject(new Error(`The node answered ${response.statusCode}`));
      });
    });
    call.end(body);
  });
}

export async function* nodeRows(root: string): AsyncGenerator<Row> {
  const key = randomBytes(32);
  const log = sampleLog();
  const envelopes = log.map((operation) => sealOperation(key, operation));

  const webKey = await webcrypto.subtle.importKey('raw', key, 'AES-GCM', false, ['decrypt']);
  const decoder = new TextDecoder();
  const openOnTheWeb = async ({ iv, data }: OperationEnvelope): Promise<string> =>
    decoder.decode(
      await webcrypto.subtle.decrypt(
        { name: 'AES-GCM', iv: Buffer.from(iv, 'base64url') },
        webKey,
        Buffer.from(data, 'base64url'),
      ),
    );
  yield {
    title: 'the node opens 30,000 envelopes / the web crypto interface, one by one',
    ratio: await compareTimes(
      { run: () => envelopes.map((envelope) => openEnvelope(key, envelope)) },
      {
        async run() {
          for (const envelope of envelopes) await openOnTheWeb(envelope);
        },
      },
    ),
    limit: 0.33,
  };

  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const servers: Server[] = [];
  try {
    const { accounts, token, organizationId, key, rooms, withLock } = await sampleOrganization(
      root,
      log.slice(0, ROOM_ENVELOPES),
      '2026-01-01T08:00:00.000Z',
    );
    const serve = async (rooms: WorkspaceRooms) => {
      const relay = createWorkspaceRelay({ ...accounts, rooms, withLock, notify: nothing });
      const node = await listening(
        createRequestHandler({
          table: createRouteTable([relay], { ...accounts, localOwnerRequest: () => true }),
          serveStatic: async () => undefined,
        }),
      );
      servers.push(node.server);
      return node;
    };
    const node = await serve(rooms);
    const path = `/api/workspaces/${organizationId}`;
    const options = {
      agent,
      headers: { authorization: `Bearer ${token}`, 'x-workspace-proof': roomProof(key) },
    };

    const ready = new Map<string, Buffer>();
    for (let cursor = 0; cursor < ROOM_ENVELOPES; cursor += 150) {
      const target = `${path}?cursor=${cursor}`;
      ready.set(target, await exchange(`${node.address}${target}`, options));
    }
    const plain = await listening((request, response) => {
      const answer = ready.get(request.url ?? '') ?? '';
      response.writeHead(200, { 'content-length': answer.length });
      response.end(answer);
    });
    servers.push(plain.server);
    const pullFrom = async (address: string): Promise<void> => {
      for (const target of ready.keys()) await exchange(`${address}${target}`, options);
    };
    yield {
      title: 'a new device pulls the full room / the same answers held ready',
      ratio: await compareTimes(
        { run: () => pullFrom(node.address) },
        { run: () => pullFrom(plain.address) },
      ),
      limit: 2,
    };

    // Pages that have everything ask for the last envelope again and again. The rooms of a town don't
    // fit into memory together, and this is most of what they are asked.
    const others = createWorkspaceRooms(root, { memoryBytes: 1 });
    await others.roomState(organizationId);
    await others.writeRoom(randomUUID(), { proof: roomProof(key), messages: [] });
    const crowded = await serve(others);
    const askAgain = async (address: string): Promise<void> => {
      const target = `${address}${path}?cursor=${ROOM_ENVELOPES - 1}`;
      for (let pull = 0; pull < 100; pull += 1) await exchange(target, options);
    };
    yield {
      title: 'an idle pull of a room that is not in memory / of one that is',
      ratio: await compareTimes(
        { run: () => askAgain(crowded.address) },
        { run: () => askAgain(node.address) },
      ),
      limit: 1.5,
    };

    const types = new Set(['ai-employee'] as const);
    const loadWorkforce = createOrganizationLoader({ root, rooms: others, types });
    yield {
      title: 'the timers look again at a full organization / its log is opened',
      ratio: await compareTimes(
        { run: () => loadWorkforce(organizationId) },
        { run: () => createOrganizationLoader({ root, rooms })(organizationId) },
      ),
      limit: 0.02,
    };

    const stored = Buffer.alloc(
      [...ready.values()].reduce((sum, answer) => sum + answer.length, 0),
      'a',
    );
    const post = { ...options, method: 'POST' };
    const nextBatch = (): string =>
      JSON.stringify({
        messages: log
          .slice(0, BATCH_ENVELOPES)
          .map((operation) => sealOperation(key, { ...operation, opId: randomUUID() })),
      });
    yield {
      title: 'a push of 40 envelopes / a rewrite of the same bytes, also flushed to disk',
      ratio: await compareTimes(
        { prepare: nextBatch, run: (batch) => exchange(`${node.address}${path}`, post, batch) },
        { run: () => rewrite(join(root, 'plain'), stored) },
      ),
      limit: 0.7,
    };
  } finally {
    agent.destroy();
    for (const server of servers) server.close();
  }
}
