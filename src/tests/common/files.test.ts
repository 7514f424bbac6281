import assert from 'node:assert/strict';
import { fstatSync, readdirSync } from 'node:fs';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { createFile, publishFile, replaceFile } from '../../node-runtime/common/files.js';
import { openDataRoot } from '../support/sealed-organization.js';

// No test can cut the power, and a killed process loses nothing that the system has taken from it.
// So this one looks at what is flushed, and when.
test('a file is flushed before it gets its name, and its folder right after that', async (t) => {
  const { root } = openDataRoot(t, 'wovent-files-');
  const handle = await open(process.execPath);
  await handle.close();
  const flushed: string[] = [];
  t.mock.method(
    Object.getPrototypeOf(handle) as FileHandle,
    'sync',
    async function (this: FileHandle) {
      const file = fstatSync(this.fd);
      const isNamed = readdirSync(root).includes('room.json');
      flushed.push(`${file.isFile() ? `${file.size} bytes` : 'folder'}${isNamed ? ', named' : ''}`);
    },
  );
  await createFile(join(root, 'once.bin'), 'abc');
  await replaceFile(join(root, 'room.json'), 'abcde');
  const folder = process.platform === 'win32' ? [] : ['folder, named'];
  assert.deepEqual(flushed.splice(0), ['3 bytes', '5 bytes', ...folder]);
  await rm(join(root, 'room.json'));
  await publishFile(join(root, 'room.json'), 'abcdefg');
  assert.deepEqual(flushed, ['7 bytes', ...folder]);
});
