import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, open, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, request as httpRequest } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { after, before, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { fileIdentity } from '../../node-runtime/common/files.js';
import { readBody } from '../../node-runtime/common/http.js';
import { hasNode, notedPort } from '../../node-runtime/common/listeners.js';
import { streamFile } from '../../node-runtime/http/file-answers.js';
import { type RunningNode, startNode } from '../../server.js';
import { folderWith } from '../support/folders.js';
import { freePort } from '../support/free-port.js';
import { programFile, runProgram } from '../support/program.js';
import { PATIENCE_MS } from '../support/until.js';

let root: string;
let node: RunningNode;
const environment: Record<string, string> = { PORT: '0' };
const address = (path: string): string => `http://127.0.0.1:${node.port}${path}`;

before(async () => {
  root = await mkdtemp(join(tmpdir(), 'wovent-server-'));
  environment.COLLAB_DATA_DIR = root;
  node = await startNode(environment);
});
after(async () => {
  await node.close();
  await rm(root, { recursive: true });
});

/** Sends bytes as they are and reads what comes back before the connection ends. */
async function raw(text: string): Promise<string> {
  const socket = connect(node.port, '127.0.0.1');
  let answer = '';
  socket.setEncoding('utf8');
  socket.on('data', (part: string) => {
    answer += part;
  });
  socket.on('error', () => undefined);
  socket.write(text);
  await once(socket, 'close');
  return answer;
}

async function register(email: string): Promise<string> {
  const response = await fetch(address('/api/auth/register'), {
    method: 'POST',
    body: JSON.stringify({ email, password: 'a long password', displayName: 'Ada Byron' }),
  });
  assert.equal(response.status, 200);
  return ((await response.json()) as { token: string }).token;
}

test('a call that the browser sends again is carried out once', async () => {
  const token = await register('train@example.org');
  const headers = { authorization: `Bearer ${token}`, 'x-wovent-call': randomUUID() };
  const body = JSON.stringify({ name: 'Train club' });
  const found = () => fetch(address('/api/orgs'), { method: 'POST', headers, body });
  const names = async (): Promise<string[]> => {
    const answer = await fetch(address('/api/auth/me'), { headers });
    const { organizations } = (await answer.json()) as { organizations: { name: string }[] };
    return organizations.map(({ name }) => name);
  };
  const copies = [await found(), ...(await Promise.all([found(), found()]))];
  const answers = await Promise.all(copies.map((copy) => copy.json()));
  assert.deepEqual(answers.slice(1), [answers[0], answers[0]]);
  assert.equal((answers[0] as { organization: { name: string } }).organization.name, 'Train club');
  assert.deepEqual(await names(), ['Train club']);

  headers['x-wovent-call'] = randomUUID();
  await found();
  assert.equal((await names()).length, 2);
});

test('pages are served under a strict policy and nothing else of the disk is', async () => {
  const page = await fetch(address('/'));
  assert.equal(page.status, 200);
  assert.equal(page.headers.get('content-type'), 'text/html; charset=utf-8');
  assert.equal(
    page.headers.get('content-security-policy'),
    "default-src 'self'; base-uri 'none'; object-src 'none'; frame-ancestors 'none'; " +
      "connect-src 'self'; img-src 'self' data: blob:; media-src 'self' blob:; " +
      "style-src 'self'; script-src 'self'; frame-src 'self' blob:",
  );
  const styles = await fetch(address('/app.css'));
  assert.equal(styles.headers.get('cache-control'), 'no-store');
  assert.equal(styles.headers.get('x-content-type-options'), 'nosniff');
  assert.equal((await fetch(address('/sw.js'))).headers.get('cache-control'), 'no-cache');
  for (const [path, status, error] of [
    ['/..%2fserver.js', 403, 'Invalid path'],
    ['/a%20b', 403, 'Invalid path'],
    ['/missing.html', 404, 'Not found'],
    ['/app', 500, 'Not found'],
  ] as const) {
    const response = await fetch(address(path));
    assert.deepEqual([response.status, await response.json()], [status, { error }], path);
  }
});

test('files that are asked for and never read take little memory', async () => {
  const before = process.memoryUsage().arrayBuffers;
  const socket = connect(node.port, '127.0.0.1');
  socket.write('GET /role-knowledge-v1.json HTTP/1.1\r\nHost: x\r\n\r\n'.repeat(200));
  await once(socket, 'readable');
  // The node answers this only once it has all those requests, so the memory that they take is
  // counted.
  assert.equal((await fetch(address('/api/health'))).status, 200);
  const taken = (process.memoryUsage().arrayBuffers - before) / 1024 ** 2;
  socket.destroy();
  assert.ok(taken < 20, `${taken} MB for 200 requests`);
});

/** Ends once it has a thousand connections. */
const OPEN_MANY = `
  const { connect } = require('node:net');
  let missing = 1000;
  const note = () => (missing -= 1) || process.exit();
  for (let begun = 0; begun < 1000; begun += 1) connect(process.argv[1], '127.0.0.1', note);
`;

test('a busy node keeps a place for everybody who opens the page at once', (t) => {
  const limit = '/proc/sys/net/core/somaxconn';
  if (!existsSync(limit) || Number(readFileSync(limit, 'utf8')) < 1000) {
    t.skip('This system allows fewer');
    return;
  }
  // The node runs in this process, which waits for the other one and takes nobody up meanwhile.
  const args = ['-e', OPEN_MANY, String(node.port)];
  assert.equal(spawnSync(process.execPath, args, { timeout: PATIENCE_MS }).status, 0);
});

test('whoever leaves before a file is open is no fault of the node', async (t) => {
  const server = createServer().listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const leaving = httpRequest({ host: '127.0.0.1', port }).on('error', () => undefined);
  leaving.end();
  const [, response] = await once(server, 'request');
  leaving.destroy();
  await once(response, 'close');
  const file = await open(fileURLToPath(import.meta.url));
  t.after(() => file.close());
  await streamFile(file, response);
});

test('hostile requests get their refusal and the node goes on', async (t) => {
  const log = t.mock.method(console, 'error', () => undefined);
  for (const [target, status] of [
    ['//', 403],
    ['/%zz', 500],
    [':99999999', 400],
    // A gateway may read another path there than the node.
    ['/api\\health', 403],
    ['/api/a%2fb/../health', 403],
    ['/api/a%2fb/%2E%2e/health', 403],
    ['/api/./health', 403],
    ['/api/health#/../x', 403],
    ['/api/health?\\/../#', 200],
    ['/api/%00', 404],
  ] as const) {
    const answer = await raw(`GET ${target} HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n`);
    assert.match(answer, new RegExp(`^HTTP/1.1 ${status} `), target);
  }
  // Anybody can send them, as often as they like: a line each, and no stack.
  const lines = log.mock.calls.map(({ arguments: [line] }) => String(line));
  assert.deepEqual(
    lines.filter((line) => line.includes(' 500 ')),
    ['Refused: GET (no route) 500 Server error (malformed percent-encoding)'],
  );
  await raw('GET / HTTP/9.9\r\n\r\n');
  await raw(
    'GET /api/unknown HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n',
  );
  const put = await fetch(address('/index.html'), { method: 'PUT' });
  assert.deepEqual([put.status, await put.json()], [405, { error: 'Method not allowed' }]);

  // Whoever sends too much still gets to read why it was refused.
  const upload = httpRequest(address('/api/auth/login'), { method: 'POST' });
  upload.end(Buffer.alloc(4_000_000, 'x'));
  const [answer] = (await once(upload, 'response')) as [import('node:http').IncomingMessage];
  assert.equal(answer.statusCode, 413);
  answer.resume();

  const health = await fetch(address('/api/health'), { method: 'POST' });
  const { ok, protocol } = (await health.json()) as Record<string, unknown>;
  assert.deepEqual([ok, protocol], [true, 'workspace-encrypted-relay-v1']);
  // A gateway keeps an unused connection for up to two minutes, and must be the first to close it.
  const [, idleSeconds] = /timeout=(\d+)/.exec(health.headers.get('keep-alive') ?? '') ?? [];
  assert.ok(Number(idleSeconds) > 120, `${idleSeconds} s`);
  assert.equal(await hasNode(node.port), true);
});

test('a sender that goes away in the middle of a body is no error of the node', async () => {
  const request = new PassThrough();
  const body = readBody(request);
  request.write('{"messages":');
  request.destroy(new Error('aborted'));
  await assert.rejects(body, { message: 'Request aborted' });
});

test('members learn the configured meeting servers, and only usable ones', async (t) => {
  const log = t.mock.method(console, 'error', () => undefined);
  const token = await register('ice@example.org');
  const headers = { authorization: `Bearer ${token}` };
  const created = await fetch(address('/api/orgs'), {
    method: 'POST',
    headers,
    body: JSON.stringify({ name: 'Ice rink' }),
  });
  const { organization } = (await created.json()) as { organization: { id: string } };
  const ask = async () => {
    const response = await fetch(address(`/api/orgs/${organization.id}/meetings/ice`), { headers });
    return (await response.json()) as Record<string, unknown>;
  };
  const turn = { urls: ['turn:turn.example.org'], username: 'u', credential: 'c' };
  for (const [configured, iceServers, remote] of [
    [undefined, [], false],
    ['not JSON', [], false],
    [JSON.stringify([turn, { urls: 'http://example.org' }]), [turn], true],
    [
      JSON.stringify([{ urls: Array(6).fill('stun:a') }, { urls: 'stun:a' }]),
      [{ urls: 'stun:a' }],
      false,
    ],
    [JSON.stringify(Array.from({ length: 7 }, () => turn)), [], false],
  ] as const) {
    if (configured === undefined) delete environment.WOVENT_RTC_ICE_SERVERS_JSON;
    else environment.WOVENT_RTC_ICE_SERVERS_JSON = configured;
    const answer = await ask();
    assert.deepEqual(
      [answer.iceServers, answer.remoteConnectivityConfigured],
      [iceServers, remote],
    );
  }
  // Each cause once, and nothing of the password.
  const lines = log.mock.calls.map(({ arguments: [line] }) => String(line));
  assert.equal(lines.length, 2, lines.join());
  assert(lines.every((line) => line.startsWith('WOVENT_RTC_ICE_SERVERS_JSON')));
});

test('a damaged or vanished account file stops requests and is never written over', async (t) => {
  const log = t.mock.method(console, 'error', () => undefined);
  const file = join(root, 'wovent-accounts.json');
  const sound = await readFile(file);
  const answerTo = async () => {
    const person = { email: 'b@example.org', password: 'a long password', displayName: 'Bo Li' };
    const body = JSON.stringify(person);
    const response = await fetch(address('/api/auth/register'), { method: 'POST', body });
    return [response.status, await response.json()];
  };
  await writeFile(file, sound.subarray(0, -10));
  assert.deepEqual(await answerTo(), [500, { error: 'Server error' }]);
  assert.deepEqual(await readFile(file), sound.subarray(0, -10));
  // As when the disk with the data folder has gone for a while.
  await rm(file);
  assert.equal((await answerTo())[0], 503);
  assert.ok(!existsSync(file));
  assert.match(String(log.mock.calls.at(-1)?.arguments), /lost sight of .*wovent-accounts\.json/);
  await writeFile(file, sound);
  await register('back@example.org');
});

test('a start that a damaged file stops names the file', async (t) => {
  const names = ['telk-graph.sqlite', 'autonomous-workforce.json', 'supervised-queue.json'];
  await Promise.all(
    names.map(async (name) => {
      const file = `wovent-owner-node/${name}`;
      const COLLAB_DATA_DIR = await folderWith(t, { [file]: '{"missions": [' });
      const { status, errors } = await runProgram('server', { COLLAB_DATA_DIR, PORT: '0' });
      assert.equal(status, 1);
      assert.match(errors, /^.+ can't be used: .+\n$/);
      assert.ok(errors.startsWith(join(COLLAB_DATA_DIR, file)), errors);
    }),
  );
});

test('a node whose log is on a full disk goes on', {
  skip: !existsSync('/dev/full') && 'only Linux has a file that is always full',
}, async (t) => {
  const COLLAB_DATA_DIR = await folderWith(t, {});
  const log = await open('/dev/full', 'w');
  t.after(() => log.close());
  const full = spawn(process.execPath, [programFile('server')], {
    env: { COLLAB_DATA_DIR, PORT: '0' },
    stdio: ['ignore', 'pipe', log.fd],
  });
  t.after(() => full.kill('SIGKILL'));
  assert(full.stdout);
  const [line] = (await once(full.stdout, 'data')) as [Buffer];
  const [origin = ''] = /http:\S+/.exec(String(line)) ?? [];
  // Each refusal is a line of the log.
  for (let count = 0; count < 10; count += 1)
    assert.equal((await fetch(`${origin}/api/auth/me`)).status, 401);
});

test('a node never serves anybody while a key rotation is unfinished', async () => {
  const message = 'TELK_ORG_REKEY: incomplete key rotation requires authenticated offline recovery';
  const COLLAB_DATA_DIR = await mkdtemp(join(tmpdir(), 'wovent-rotation-'));
  const folder = join(COLLAB_DATA_DIR, 'wovent-owner-node', 'org-key-rotations');
  const journal = join(folder, 'a1b2c3d4-2222-4333-8444-555555555555.json');
  const port = await freePort();

  // This one begins when the node has already looked for one.
  const late = {
    COLLAB_DATA_DIR,
    get PORT() {
      mkdirSync(folder, { recursive: true });
      writeFileSync(journal, '{}');
      return String(port);
    },
  };
  await assert.rejects(startNode(late), { status: 503, message });

  const settings = { COLLAB_DATA_DIR, PORT: String(port) };
  assert.deepEqual(await runProgram('server', settings), {
    status: 1,
    output: '',
    errors: `${message}\n`,
  });

  await rm(journal);
  await (await startNode(settings)).close();
  // Where the owner's tools look for a running node before they change its data.
  assert.equal(await notedPort(COLLAB_DATA_DIR), port);
  // What is noted isn't written again, or a node couldn't start on a full disk.
  const note = join(COLLAB_DATA_DIR, 'wovent-owner-node', 'listening-port');
  const noted = await fileIdentity(note);
  await (await startNode(settings)).close();
  assert.equal(await fileIdentity(note), noted);
  await rm(COLLAB_DATA_DIR, { recursive: true });
});
