import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { engineFolder, engineManifest } from '../../node-runtime/common/engines.js';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import {
  readInstalledModel,
  requireUsableModel,
} from '../../node-runtime/workforce/local-adapter/installed-model.js';
import { runPinnedVESK } from '../../node-runtime/workforce/local-model.js';
import { download } from '../../tools/setup/download.js';
import { installRuntime, RUNTIME_FOLDER, setUpModel } from '../../tools/setup/model.js';
import { installPackages } from '../../tools/setup/packages.js';
import { folderWith } from '../support/folders.js';
import { watchFlushes } from '../support/power-cut.js';
import { planRequest } from '../support/taught-sources.js';
import { tinyModel } from '../support/tiny-model.js';
import { LESSON, startWorkforceNode } from '../support/workforce.js';

const MODEL = tinyModel();
const quiet = (): void => {};

/** Serves the model, each request in the next of the given ways and after them properly. */
async function serveModel(
  t: TestContext,
  ...ways: ('breaks off' | 'damages' | 'ignores ranges' | 'wants a sign-in')[]
) {
  const ranges: unknown[] = [];
  const server = createServer(({ headers }, response) => {
    const way = ways.shift();
    ranges.push(headers.range);
    if (way === 'wants a sign-in') {
      response.writeHead(200, { 'content-type': 'text/html' }).end('<h1>Welcome to our hotel</h1>');
      return;
    }
    const from = way === 'ignores ranges' ? 0 : Number(/\d+/.exec(headers.range ?? '')?.[0] ?? 0);
    const rest = MODEL.subarray(from);
    response.writeHead(from > 0 ? 206 : 200, { 'content-length': rest.length });
    if (way === 'breaks off') response.write(rest.subarray(0, 1000));
    else response.end(way === 'damages' ? Buffer.alloc(rest.length) : rest);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close().closeAllConnections());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/tiny.gguf`;
  const pinned = { name: 'Tiny', url, bytes: MODEL.length, sha256: sha256Hex(MODEL) };
  return { pinned, ranges, hangUp: () => server.closeAllConnections() };
}

test('a download goes on where it broke off, and a damaged one is thrown away', async (t) => {
  const folder = await folderWith(t);
  const path = join(folder, 'tiny.gguf');
  const { pinned, ranges, hangUp } = await serveModel(
    t,
    'breaks off',
    'damages',
    'wants a sign-in',
    'breaks off',
    'wants a sign-in',
    'breaks off',
    'ignores ranges',
  );
  const interrupted = () => assert.rejects(download(pinned, path, hangUp), /broke off/);

  await interrupted();
  assert.deepEqual(await readdir(folder), ['tiny.gguf.part']);
  await assert.rejects(download(pinned, path, quiet), /damaged/);
  assert.deepEqual(await readdir(folder), []);

  const stopped = () => assert.rejects(download(pinned, path, quiet), /sign-in page/);
  await stopped();
  await interrupted();
  await stopped();
  assert.equal((await stat(join(folder, 'tiny.gguf.part'))).size, 1000);
  await interrupted();
  await download(pinned, path, quiet);
  assert.deepEqual(ranges, [
    undefined,
    'bytes=1000-',
    undefined,
    undefined,
    'bytes=1000-',
    'bytes=1000-',
    'bytes=2000-',
  ]);
  assert.ok(MODEL.equals(await readFile(path)));
});

test('an installation clears away an interrupted one, and leaves a running one alone', async (t) => {
  const folder = await folderWith(t);
  const engine = await folderWith(t, {
    'package.json': '{}',
    'package-lock.json': JSON.stringify({ lockfileVersion: 3, packages: { '': {} } }),
  });
  const ended = spawnSync(process.execPath, ['--version']).pid;
  for (const id of [ended, process.ppid]) await mkdir(join(folder, `runtime.partial-${id}`));
  await installPackages(join(folder, 'runtime'), pathToFileURL(`${engine}/`));
  assert.deepEqual((await readdir(folder)).sort(), ['runtime', `runtime.partial-${process.ppid}`]);
});

// npm leaves those of other systems out of a lock file that it writes beside installed packages.
test('the lock files of the engines pin the packages of every system', async () => {
  for (const engine of ['model', 'listening']) {
    const file = new URL(`../../tools/setup/${engine}/package-lock.json`, import.meta.url);
    const { packages } = JSON.parse(await readFile(file, 'utf8')) as {
      packages: Record<string, { integrity?: string; optionalDependencies?: object }>;
    };
    const names = Object.values(packages).flatMap(({ optionalDependencies = {} }) =>
      Object.keys(optionalDependencies),
    );
    assert.ok(names.length > 0);
    for (const name of names) assert.ok(packages[`node_modules/${name}`]?.integrity, name);
  }
});

test('after the setup the real runtime answers, and what is wrong with a model is named', async (t) => {
  const environment = { WOVENT_ENGINES_DIR: await folderWith(t) };
  const folder = engineFolder('model', environment);
  const manifest = engineManifest('model', environment);
  // Kept between runs, since installing takes longer than all the rest.
  const runtime = join(INSTALLATION_ROOT, '..', 'node_modules', '.cache', RUNTIME_FOLDER);
  await installRuntime(runtime);
  await mkdir(folder);
  await symlink(runtime, join(folder, RUNTIME_FOLDER), 'junction');
  const setup = { environment, say: quiet, progress: quiet };
  const node = await startWorkforceNode(t, { ...environment, WOVENT_VESK_ADAPTER: '' });

  const ownFile = join(folder, 'own.gguf');
  for (const length of [0, 500]) {
    await writeFile(ownFile, MODEL.subarray(0, length));
    await assert.rejects(setUpModel({ ...setup, ownFile }), /The file is damaged.*not put to use/);
  }
  assert.equal(existsSync(manifest), false);
  const letter = { question: 'Write a letter about the boats' };
  assert.equal((await node.execute(letter)).citationStatus, 'quoted_sources_no_model');

  const leave = await watchFlushes(t, folder);
  await setUpModel({ ...setup, offered: (await serveModel(t)).pinned });
  const left = await folderWith(t);
  leave(left);
  assert.ok(MODEL.equals(await readFile(join(left, 'tiny.gguf'))), 'a power cut leaves it whole');
  const { citationStatus, sourceHashes } = await node.execute(letter);
  assert.equal(citationStatus, 'professional_unverified');
  assert.deepEqual(sourceHashes, [{ id: node.lessonId, sha256: sha256Hex(LESSON) }]);
  const { answer } = await runPinnedVESK(planRequest(), { environment });
  assert.deepEqual(JSON.parse(answer).steps, [
    { assignmentId: 'first', dependsOn: [] },
    { assignmentId: 'second', dependsOn: ['first'] },
  ]);

  const installed = await readInstalledModel(manifest);
  assert.ok(installed);
  await assert.rejects(requireUsableModel(installed, 100_000_000), /MemoryError/);
  // One changed weight: the runtime itself would load this without a word.
  await writeFile(installed.file, Buffer.concat([MODEL.subarray(0, -4), Buffer.alloc(4)]));
  await assert.rejects(node.execute(letter), /engine unavailable \(ModelFileDamaged\)/);
  await rm(installed.file);
  await assert.rejects(node.execute(letter), /engine unavailable \(ModelFileMissing\)/);
  // Most questions need no model.
  assert.equal((await node.execute()).citationStatus, 'quoted_sources');
});
