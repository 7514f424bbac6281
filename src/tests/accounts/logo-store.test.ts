import assert from 'node:assert/strict';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { MAX_LOGO } from '../../node-runtime/accounts/logo-store.js';
import { refused, startTestNode } from '../support/node.js';

const imageOf = (signature: string, length: number): Buffer => {
  const image = Buffer.alloc(length, 7);
  image.write(signature, 'latin1');
  return image;
};
const PNG = '\x89PNG\r\n\x1a\n';

test('every member sees the logo that owners and admins manage, and nobody else does', async (t) => {
  const { root, ask, foundOrganization } = await startTestNode(t);
  const { id, owner, admin, editor, viewer, stranger } = await foundOrganization();
  const path = `/api/orgs/${id}/logo`;
  const upload = (token: string, image: Buffer, type: string) =>
    ask('POST', path, token, image, { 'content-type': type });

  assert.deepEqual(await refused(await ask('GET', path, viewer)), [
    404,
    'Organization logo not uploaded',
  ]);
  const largest = imageOf(PNG, MAX_LOGO);
  assert.equal((await upload(admin, largest, 'Image/PNG; name="logo"')).status, 200);
  const shown = await ask('GET', path, viewer);
  assert.deepEqual(Buffer.from(await shown.arrayBuffer()), largest);
  assert.equal(shown.headers.get('content-type'), 'image/png');
  assert.equal(shown.headers.get('cache-control'), 'private, no-store');
  assert.equal(shown.headers.get('x-content-type-options'), 'nosniff');

  const managersOnly = 'Only an organization owner or administrator can manage its logo';
  const mismatch = 'Image file signature does not match its type';
  for (const [answer, refusal] of [
    [upload(owner, imageOf(PNG, MAX_LOGO + 1), 'image/png'), [413, 'Image exceeds 2 MB limit']],
    [upload(owner, imageOf(PNG, 99), 'image/jpeg'), [415, mismatch]],
    [upload(owner, imageOf('RIFF....WEBP', 12), 'image/webp'), [415, mismatch]],
    [
      upload(owner, imageOf('<svg>', 99), 'image/svg+xml'),
      [415, 'Upload a PNG, JPEG or WebP logo only'],
    ],
    [upload(editor, imageOf(PNG, 99), 'image/png'), [403, managersOnly]],
    [ask('DELETE', path, viewer), [403, managersOnly]],
    [ask('PUT', path, viewer), [405, 'Unsupported organization logo operation']],
    [ask('GET', path, stranger), [403, 'Organization access denied']],
    [ask('GET', path, 'none'), [401, 'Registration or sign-in required']],
  ] as const) {
    assert.deepEqual(await refused(await answer), refusal);
  }
  // None of the refused uploads touched the logo, and none left a file.
  assert.equal((await ask('GET', path, editor)).headers.get('content-length'), String(MAX_LOGO));
  const folder = join(root, 'organization-logos-v1');
  assert.deepEqual(await readdir(folder), [`${id}.json`]);

  const webp = imageOf('RIFF....WEBP', 13);
  assert.equal((await upload(owner, webp, 'image/webp')).status, 200);
  assert.deepEqual(Buffer.from(await (await ask('GET', path, editor)).arrayBuffer()), webp);
  const file = join(folder, `${id}.json`);
  const record = JSON.parse(await readFile(file, 'utf8')) as object;
  const imageBase64 = imageOf('RIFF....WEBP', 14).toString('base64');
  await writeFile(file, JSON.stringify({ ...record, imageBase64 }));
  assert.deepEqual(await refused(await ask('GET', path, editor)), [
    500,
    'Organization branding integrity check failed',
  ]);
  for (let time = 0; time < 2; time += 1) {
    assert.equal((await ask('DELETE', path, owner)).status, 200);
  }
  assert.equal((await ask('GET', path, owner)).status, 404);
});
