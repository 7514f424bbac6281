// Quick checks that this installation works as a whole. The node runs the files of this folder by
// itself when an AI employee is asked for a test run, so they need no browser, no fixed port and no
// setting, and touch no data but their own.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  type OperationEnvelope,
  openEnvelope,
  roomProof,
} from '../node-runtime/common/envelopes.js';
import { startTestNode } from './support/node.js';
import { sealedTask } from './support/relay-node.js';

test('the node answers its health probe, and serves its page with all that the page names', async (t) => {
  const { address, call } = await startTestNode(t);
  assert.equal((await call('GET', '/api/health', '')).protocol, 'workspace-encrypted-relay-v1');
  const page = await (await fetch(address)).text();
  const named = [...page.matchAll(/<(?:script|link)\b[^>]*?\b(?:src|href)="([^"]+)"/g)];
  assert.ok(named.length > 0);
  for (const [, file = ''] of named) {
    const response = await fetch(new URL(file, address));
    await response.arrayBuffer();
    assert.equal(response.status, 200, file);
  }
});

test('what one member writes reaches another after a restart, and is sealed on disk', async (t) => {
  const { root, ask, call, restart, foundOrganization } = await startTestNode(t);
  const { id, editor, viewer } = await foundOrganization();
  const { organizations } = await call('GET', '/api/auth/me', viewer);
  const key = Buffer.from((organizations as { secret: string }[])[0]?.secret ?? '', 'base64url');
  const headers = { 'x-workspace-proof': roomProof(key), connection: 'close' };
  const room = `/api/workspaces/${id}`;
  const title = `Paint the boat ${randomUUID()}`;
  const push = JSON.stringify({ messages: [sealedTask(key, title)] });

  assert.equal((await ask('POST', room, viewer, push, headers)).status, 403);
  assert.equal((await ask('POST', room, editor, push, headers)).status, 200);
  await restart(async () => {
    assert.ok(!(await readFile(join(root, `${id}.json`), 'utf8')).includes(title));
  });
  const pulled = await ask('GET', room, viewer, undefined, headers);
  const { messages } = (await pulled.json()) as { messages: OperationEnvelope[] };
  assert.deepEqual(
    messages.map((envelope) => openEnvelope(key, envelope).includes(title)),
    [true],
  );
});
