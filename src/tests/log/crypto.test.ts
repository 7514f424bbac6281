import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  openEnvelope,
  organizationKey,
  roomProof,
  sealOperation,
} from '../../node-runtime/common/envelopes.js';
import type { WorkspaceOperation } from '../../public/log/core.js';
import {
  decryptOperation,
  encryptOperation,
  generateSecret,
  getWorkspaceKey,
  inviteProof,
} from '../../public/log/crypto.js';

test('pages and node seal and open the same envelopes', async () => {
  const secret = generateSecret();
  const raw = organizationKey(secret);
  assert.ok(raw);
  const key = await getWorkspaceKey(secret);
  assert.equal(await inviteProof(secret), roomProof(raw));

  const operation: WorkspaceOperation = {
    opId: 'one',
    actor: 'device',
    clock: 1,
    entityType: 'note',
    entityId: 'n',
    patch: { title: 'Zoë 🔑', body: 'x'.repeat(37_368) },
  };
  const envelope = await encryptOperation(operation, key);
  assert.equal(envelope.data.length, 50_000);
  assert.deepEqual(Object.keys(envelope), ['id', 'iv', 'data']);
  assert.deepEqual(JSON.parse(openEnvelope(raw, envelope)), operation);
  assert.deepEqual(await decryptOperation(sealOperation(raw, operation), key), operation);
  assert.notEqual((await encryptOperation(operation, key)).iv, envelope.iv);

  const altered = envelope.data.startsWith('A') ? 'B' : 'A';
  for (const [broken, opener] of [
    [{ ...envelope, data: altered + envelope.data.slice(1) }, key],
    [{ ...envelope, data: `<${envelope.data.slice(1)}` }, key],
    [envelope, await getWorkspaceKey(generateSecret())],
  ] as const) {
    await assert.rejects(decryptOperation(broken, opener));
  }
});
