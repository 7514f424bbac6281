import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, utimes } from 'node:fs/promises';
import { request } from 'node:http';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { clearAbandonedLaunch } from '../../desktop/abandoned-launch.js';
import {
  ensureWoventLocalNode,
  type LaunchOptions,
  VOICE_ASSETS,
} from '../../desktop/local-node-launcher.js';
import { waitForHealth } from '../../desktop/node-requests.js';
import { ownPorts, requireOwnNode } from '../../desktop/own-port.js';
import { openPassage } from '../../desktop/passage.js';
import { BUILD_HEADER, programFolders } from '../../node-runtime/common/desktop-folders.js';
import {
  createFile,
  makeFolder,
  OWNER_FOLDER,
  removeFolder,
} from '../../node-runtime/common/files.js';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import { notePort } from '../../node-runtime/common/listeners.js';
import { endProcesses, nodesOn, scratchFolder, serve } from '../support/desktop.js';
import { freePort } from '../support/free-port.js';

const LOCK = 'wovent-local-node-launch.lock';
const protocol = 'workspace-encrypted-relay-v1';

test('two launchers at once start one node, and a later one finds it', async (t) => {
  const pids: number[] = [];
  const dataRoot = join(await scratchFolder(t, () => endProcesses(pids)), 'KRT', 'Tarnwell');
  const options: LaunchOptions = {
    appRoot: INSTALLATION_ROOT,
    dataRoot,
    port: await freePort(),
    timeLimitMs: 60_000,
    requireStandalone: true,
    requiredAssets: VOICE_ASSETS,
    environment: {
      HOST: '0.0.0.0',
      COLLAB_DATA_DIR: join(dataRoot, 'other'),
      LOCALAPPDATA: dirname(dirname(dataRoot)),
    },
    startProcess(command, args, how) {
      const child = spawn(command, args, how);
      pids.push(child.pid ?? 0);
      return child;
    },
  };
  const both = await Promise.all([ensureWoventLocalNode(options), ensureWoventLocalNode(options)]);
  const base = `http://127.0.0.1:${options.port}`;
  assert.deepEqual(
    both.toSorted((a, b) => Number(a.started) - Number(b.started)),
    [
      { base, started: false },
      { base, started: true, pid: pids[0] },
    ],
  );
  assert.deepEqual(await ensureWoventLocalNode(options), { base, started: false });
  assert.deepEqual(await nodesOn(dataRoot), pids);
  assert.ok(!existsSync(join(dataRoot, LOCK)));

  const { port } = options;
  assert.deepEqual(await ownPorts(dataRoot, port), { port, nodePort: port });
  await requireOwnNode(dataRoot, port ?? 0);
  // Another user's program can pass every question on to this node.
  const passedOn: unknown[] = [];
  const between = await serve(t, ({ url: path, method, headers }, response) => {
    passedOn.push(method);
    request({ port, path, method, headers }, (answer) => {
      answer.pipe(response.writeHead(200, answer.headers));
    }).end();
  });
  assert.equal((await ownPorts(dataRoot, between)).nodePort, between);
  await assert.rejects(requireOwnNode(dataRoot, between), /occupied by another service/);
  // Nor does it get anything from a page that is open when the node ends.
  const openPage = async (nodePort: number) => {
    const passage = await openPassage(dataRoot, nodePort);
    t.after(passage.close);
    return (await fetch(`http://127.0.0.1:${passage.port}/`)).text();
  };
  assert.match(await openPage(port ?? 0), /<\/html>\s*$/);
  passedOn.length = 0;
  await assert.rejects(openPage(between));
  assert.deepEqual([...new Set(passedOn)], ['HEAD']);
  await assert.rejects(requireOwnNode(dataRoot, port ?? 0, 'of an update'), /was updated/);
  const another = join(dirname(dataRoot), 'another-user');
  await assert.rejects(requireOwnNode(another, port ?? 0), /Another user/);
  const others = await ownPorts(another, port);
  assert.notEqual(others.port, port);
  assert.equal(others.nodePort, others.port);

  // On another day they may be the first to start, and must find their pages where they were.
  await notePort(another, others.port);
  assert.deepEqual(await ownPorts(another, await freePort()), others);

  // Whoever had the usual port before keeps it for their pages, however often another node is there.
  const first = join(dirname(dataRoot), 'first-user');
  await makeFolder(join(first, OWNER_FOLDER));
  const moved = await ownPorts(first, port);
  assert.equal(moved.port, port);
  assert.ok(![port, others.port].includes(moved.nodePort));
  await notePort(first, moved.nodePort);
  assert.deepEqual(await ownPorts(first, port), moved);
  const free = await freePort();
  assert.deepEqual(await ownPorts(first, free), { port: free, nodePort: free });
});

test('a program that can’t prove to be the user’s own node gets no window', async (t) => {
  let build = '';
  const port = await serve(t, (_request, response) => {
    if (build !== '') response.setHeader(BUILD_HEADER, build);
    response.end(JSON.stringify({ protocol }));
  });
  const dataRoot = await scratchFolder(t);
  // The nodes of the first versions name neither a folder nor a build.
  await assert.rejects(requireOwnNode(dataRoot, port, 'of this version'), /was updated/);
  build = 'of this version';
  await assert.rejects(requireOwnNode(dataRoot, port, build), /occupied by another service/);
});

test('whatever else answers on the port is refused, and nothing is started beside it', async (t) => {
  const appRoot = await scratchFolder(t);
  await createFile(join(appRoot, 'public/voice/page.js'), 'ours');
  await createFile(join(appRoot, 'public/large.js'), 'x'.repeat(100_001));
  const current = { protocol, features: { veskHudStandalone: true, mesh: true, half: 1 } };
  const answers = { health: current as unknown, asset: 'ours' };
  const port = await serve(t, ({ url }, response) =>
    response.end(url === '/api/health' ? JSON.stringify(answers.health) : answers.asset),
  );
  const options: LaunchOptions = {
    appRoot,
    dataRoot: join(appRoot, 'data'),
    port,
    requireStandalone: true,
    requiredFeatures: ['mesh'],
    requiredAssets: ['voice/page.js'],
    startProcess: () => assert.fail('started'),
  };
  assert.equal((await ensureWoventLocalNode(options)).started, false);

  const cases: [Partial<typeof answers>, Partial<LaunchOptions>, RegExp][] = [
    [{ health: { protocol: 'other' } }, {}, /occupied by another service/],
    [{ health: [] }, {}, /occupied by another service/],
    [{ health: { protocol } }, {}, /older than the organization voice HUD/],
    [{}, { requiredFeatures: ['mesh', 'half'] }, /release capability \(half\)/],
    [{ asset: 'Ours' }, {}, /outdated VESK files/],
    [{ asset: 'ours ' }, {}, /outdated VESK files/],
    [{}, { requiredAssets: ['voice/../../server.js'] }, /Invalid required Wovent asset/],
    [{}, { requiredAssets: ['large.js'] }, /asset exceeds limit/],
    [{}, { port: 80 }, /Invalid local Wovent port/],
    [{}, { port: 70_000 }, /Invalid local Wovent port/],
  ];
  for (const [served, changed, message] of cases) {
    Object.assign(answers, { health: current, asset: 'ours' }, served);
    await assert.rejects(ensureWoventLocalNode({ ...options, ...changed }), message);
  }
  assert.ok(!existsSync(options.dataRoot));
});

test("a launch that fails gives its lock back, and another launcher's lock stays", async (t) => {
  const dataRoot = await scratchFolder(t);
  const lock = join(dataRoot, LOCK);
  const port = await serve(t, (_request, response) => response.end('<p>no JSON</p>'));
  const launch = (more: Partial<LaunchOptions>) =>
    ensureWoventLocalNode({ appRoot: dataRoot, dataRoot, port, timeLimitMs: 200, ...more });

  for (const runtime of [process.execPath, join(dataRoot, 'missing')]) {
    await assert.rejects(launch({ runtime, timeLimitMs: 60_000 }), /failed to launch/);
  }
  const silent = spawn(process.execPath, ['-e', 'process.stdin.resume()']);
  t.after(() => silent.kill());
  await assert.rejects(launch({ startProcess: () => silent }), /could not be verified/);

  await mkdir(lock);
  await assert.rejects(launch({}), /starting in another window/);
  await utimes(lock, new Date(), new Date(Date.now() - 61_000));
  await assert.rejects(launch({}), /lock is stale/);
  assert.ok(existsSync(lock));
});

test('the lock of a launch that was killed is cleared away, and that of a living one stays', async (t) => {
  const dataRoot = await scratchFolder(t);
  const lock = join(dataRoot, LOCK);
  const killed = spawn(process.execPath, ['-e', '']);
  await once(killed, 'exit');
  for (const [pid, madeAt, isLeft] of [
    [process.pid, Date.now(), true],
    // Just made, with its journal still to come.
    [undefined, Date.now(), true],
    [killed.pid, Date.now(), false],
    // A power cut can leave the journal empty.
    [undefined, Date.now() - 10_000, false],
    // Before the machine's last start, the id was another process's.
    [process.pid, 1000, false],
  ] as const) {
    await createFile(join(lock, 'launch.json'), JSON.stringify({ pid }));
    await utimes(lock, new Date(), new Date(madeAt));
    await clearAbandonedLaunch(dataRoot);
    assert.equal(existsSync(lock), isLeft);
    await removeFolder(lock);
  }
});

test('the health wait outlasts a bad start, and otherwise names the last issue', async (t) => {
  const statuses = [503, 503, 503, 200];
  const port = await serve(t, (_request, response) =>
    response.writeHead(statuses.shift() ?? 500).end(),
  );
  await assert.rejects(waitForHealth(port, { attempts: 2 }), {
    message: 'Wovent local workspace relay did not start: HTTP status was not 200',
  });
  await waitForHealth(port, { attempts: 2 });
});

test('both programs have one data root on every system, and a folder each', () => {
  const cases = [
    ['linux', { HOME: '/h' }, '/h/.config', '/h/.config/Wovent'],
    ['linux', { HOME: '/h', XDG_CONFIG_HOME: '/x' }, '/x', '/x/Wovent'],
    [
      'darwin',
      { HOME: '/h' },
      '/h/Library/Application Support',
      '/h/Library/Application Support/Wovent',
    ],
    ['win32', { APPDATA: '/roaming', LOCALAPPDATA: '/local' }, '/roaming', '/local'],
  ] as const;
  for (const [platform, environment, applications, shared] of cases) {
    const { userData, dataRoot } = programFolders('Companion', environment, platform);
    assert.deepEqual(
      [userData, dataRoot],
      [join(applications, 'Companion'), join(shared, 'KRT', 'Tarnwell')],
    );
  }
});
