// How fast the node's relay is, against the plain way to move the same bytes.
import { randomBytes, randomUUID, webcrypto } from 'node:crypto';
import { mkdtemp, open, rename, rm } from 'node:fs/promises';
import { Agent, createServer, get, type RequestListener, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AuthService, createAuthService } from '../../node-runtime/accounts/auth-service.js';
import {
  type OperationEnvelope,
  openEnvelope,
  roomProof,
  sealOperation,
} from '../../node-runtime/common/envelopes.js';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import { createRequestHandler } from '../../node-runtime/http/http-router.js';
import { createWorkspaceRelay } from '../../node-runtime/workspace/workspace-relay.js';
import { createWorkspaceRooms } from '../../node-runtime/workspace/workspace-rooms.js';
import { compareTimes, type Row } from './row.js';
import { sampleLog } from './sample-log.js';

const ROOM_ENVELOPES = 29_000;
const BATCH_ENVELOPES = 40;

const nothing = (): void => {};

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

/** The common plain way: a temporary file, flushed and renamed over the old one. */
async function rewrite(path: string, bytes: Uint8Array): Promise<void> {
  const file = await open(`${path}.new`, 'w');
  await file.writeFile(bytes);
  await file.sync();
  await file.close();
  await rename(`${path}.new`, path);
}

/** A registered user with an organization of their own. */
async function foundOrganization(accounts: AuthService) {
  const post = (path: string, headers: object, body: object): Promise<unknown> =>
    accounts.handle(
      { method: 'POST', headers: { ...headers } },
      new URL(path, 'http://node'),
      body,
    );
  const person = { email: 'a@example.org', password: randomUUID(), displayName: 'Ada Byron' };
  const { token, user } = (await post('/api/auth/register', {}, person)) as {
    readonly token: string;
    readonly user: { readonly id: string };
  };
  const headers = { authorization: `Bearer ${token}` };
  const { organization } = (await post('/api/orgs', headers, { name: 'Fair' })) as {
    readonly organization: { readonly id: string; readonly secret: string };
  };
  const { id, secret } = organization;
  return { token, userId: user.id, organizationId: id, secret };
}

export async function* nodeRows(): AsyncGenerator<Row> {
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
      { prepare: nothing, run: () => envelopes.map((envelope) => openEnvelope(key, envelope)) },
      {
        prepare: nothing,
        async run() {
          for (const envelope of envelopes) await openOnTheWeb(envelope);
        },
      },
    ),
    limit: 0.33,
  };

  const root = await mkdtemp(join(tmpdir(), 'wovent-bench-'));
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const servers: Server[] = [];
  try {
    const accounts = createAuthService(root);
    const { token, userId, organizationId, secret } = await foundOrganization(accounts);
    const key = Buffer.from(secret, 'base64url');
    const rooms = createWorkspaceRooms(root);
    await rooms.writeRoom(organizationId, {
      proof: roomProof(key),
      messages: log.slice(0, ROOM_ENVELOPES).map((operation) => {
        const { id, iv, data } = sealOperation(key, operation);
        return {
          id,
          iv,
          data,
          verifiedWriterUserId: userId,
          writerIdentityOrigin: 'authenticated-relay-v1',
          verifiedReceivedAt: '2026-01-01T08:00:00.000Z',
        };
      }),
    });
    const relay = createWorkspaceRelay({
      ...accounts,
      rooms,
      withLock: createQueueLock(),
      notify: nothing,
    });
    const node = await listening(
      createRequestHandler({ families: [relay], serveStatic: async () => undefined }),
    );
    servers.push(node.server);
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
        { prepare: nothing, run: () => pullFrom(node.address) },
        { prepare: nothing, run: () => pullFrom(plain.address) },
      ),
      limit: 2,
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
        { prepare: nothing, run: () => rewrite(join(root, 'plain'), stored) },
      ),
      limit: 2,
    };
  } finally {
    agent.destroy();
    for (const server of servers) server.close();
    await rm(root, { recursive: true });
  }
}
