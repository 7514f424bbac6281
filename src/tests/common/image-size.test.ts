import assert from 'node:assert/strict';
import { test } from 'node:test';
import { imageSizeOf } from '../../public/common/image-size.js';

test('a JPEG can’t hide its size behind a marker that has no length', () => {
  const frame = Buffer.from('ffc0001108004000400000', 'hex');
  const size = { width: 64, height: 64 };
  const comment = Buffer.from('fffe0004aaaa', 'hex');
  const padding = Buffer.alloc(20);
  const plain = Buffer.concat([Buffer.from('ffd8', 'hex'), comment, frame, padding]);
  assert.deepEqual(imageSizeOf(plain), size);
  for (const marker of ['ff01', 'ffd0', 'ff00']) {
    // A browser reads the comment next, and finds the true frame behind it.
    const file = Buffer.alloc(70_000);
    file.write(`ffd8${marker}fffeffff`, 'hex');
    frame.copy(file, 4 + 0xfffe);
    assert.equal(imageSizeOf(file), null, marker);
  }
});
