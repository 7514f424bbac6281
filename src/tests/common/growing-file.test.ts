import assert from 'node:assert/strict';
import { promises, readFileSync } from 'node:fs';
import { link, open, readdir, readFile, stat, unlink, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileIdentity } from '../../node-runtime/common/files.js';
import { growFile } from '../../node-runtime/common/growing-file.js';
import { folderWith } from '../support/folders.js';
import { watchFlushes } from '../support/power-cut.js';

const LONG = 'x'.repeat(100_000);

/** Replaces the file's text by another one, of which it writes what differs. */
async function write(path: string, text: string): Promise<void> {
  const before = await readFile(path, 'utf8');
  let same = 0;
  while (same < text.length && text[same] === before[same]) same += 1;
  const from = (place: number): Uint8Array[] => [Buffer.from(text.slice(place))];
  await growFile(path, await fileIdentity(path), { same, from });
}

test('a power cut at any moment leaves a growing file whole, with all that was acknowledged', async (t) => {
  const [root, left] = [await folderWith(t, { 'room.json': `${LONG}.` }), await folderWith(t)];
  let [before, text] = ['', `${LONG}.`];
  let cuts = 0;
  function cut(...expected: readonly string[]): void {
    cuts += 1;
    leave(join(left, String(cuts)));
    const found = readFileSync(join(left, String(cuts), 'room.json'), 'utf8');
    assert.ok(expected.includes(found), `it ends with ${found.slice(-20)}`);
  }
  const leave = await watchFlushes(t, root, () => cut(before, text));
  for (const words of ['a', 'bb', 'ccc', 'dddd', 'eeeee', 'ffffff']) {
    [before, text] = [text, `${text.slice(0, -1)}${words}.`];
    await write(join(root, 'room.json'), text);
    cut(text);
  }
  assert.ok(cuts >= 12);
});

test('a growing file writes what is new, and to no copy that is a backup or of no use', async (t) => {
  const root = await folderWith(t, { 'room.json': `${LONG}.` });
  const path = join(root, 'room.json');
  async function writeAndCheck(...texts: readonly string[]): Promise<void> {
    for (const text of texts) {
      await write(path, LONG + text);
      assert.equal(await readFile(path, 'utf8'), LONG + text);
    }
  }
  const copies = async () => (await readdir(root)).filter((name) => name.endsWith('.tmp'));
  let free = 2 ** 30;
  t.mock.method(promises, 'statfs', async () => ({ bavail: free / 4096, bsize: 4096 }));
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });

  const files = new Set<number>();
  for (const text of ['one.', 'one, two.', 'one, two, three.', 'one, two, three, four.', 'one.']) {
    await writeAndCheck(text);
    files.add((await stat(path)).ino);
  }
  if (process.platform !== 'win32') assert.equal(files.size, 2, 'two files take turns');

  // A backup that is made of second names, one after the other.
  const folder = await folderWith(t);
  const kept = new Map<string, string>();
  for (const name of [...(await copies()), 'room.json']) {
    await link(join(root, name), join(folder, name));
    kept.set(name, await readFile(join(folder, name), 'utf8'));
    await writeAndCheck(`with ${name}.`, `with ${name}, five.`, `with ${name}, five, six.`);
  }
  for (const [name, text] of kept) assert.equal(await readFile(join(folder, name), 'utf8'), text);
  await link(path, join(folder, 'last'));
  await writeAndCheck('seven.');
  assert.deepEqual(await copies(), [], 'a backup is no copy to go on with');

  // Somebody clears up, another program writes, or the disk is full.
  for (const name of await copies()) await unlink(join(root, name));
  await writeAndCheck('one, nine.', 'one, nine, ten.');
  await writeFile(path, `${LONG}another one.`);
  await writeAndCheck('another one, eleven.', 'another one, eleven, twelve.');
  const handle = await open(path);
  await handle.close();
  t.mock
    .method(Object.getPrototypeOf(handle) as typeof handle, 'write')
    .mock.mockImplementationOnce(async () => {
      throw Object.assign(new Error('The disk is full'), { code: 'ENOSPC' });
    });
  await writeAndCheck('another one, thirteen.', 'another one, thirteen, fourteen.');
  assert.ok((await readdir(root)).length <= 2, 'one copy is enough');

  // Others need what is left of the disk, also where copies were made before it got full.
  const other = join(root, 'other.json');
  await writeFile(other, LONG);
  await write(other, `${LONG}one.`);
  free -= 4096;
  await writeAndCheck('another one, fifteen.');
  assert.deepEqual(await copies(), []);
  await write(other, `${LONG}one, two.`);
  assert.equal(await readFile(other, 'utf8'), `${LONG}one, two.`);
});
