import assert from 'node:assert/strict';
import { createPublicKey, verify } from 'node:crypto';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  canonical,
  openWorkerEnvelope,
  sealForWorker,
  signWorkerRequest,
  verifyWorkerRequest,
  workerIdentity,
} from '../../node-runtime/mesh/mesh-crypto.js';

const identity = workerIdentity();

test('canonical JSON sorts keys, leaves out absent members and refuses what JSON cannot hold', () => {
  assert.equal(
    canonical({ b: -0, a: [true, null, 1e21], B: 'x', gone: undefined }),
    '{"B":"x","a":[true,null,1e+21],"b":0}',
  );
  for (const value of [
    undefined,
    [undefined],
    { a: Infinity },
    { a: new Date() },
    Buffer.alloc(1),
  ]) {
    assert.throws(() => canonical(value), /Invalid canonical JSON payload/);
  }
});

test('a signature covers method, path, body and time, in the bytes that other workers must sign', () => {
  const [path, nonce, now] = ['/api/ai/mesh/x', '-'.repeat(36), 1_000_000];
  const node = { id: 'worker', signingPublicKey: identity.signingPublicKey };
  const order = { nodeId: node.id, path, body: { a: 1, b: 2 }, timestamp: now, nonce };
  const headers = signWorkerRequest({ ...order, privateKey: identity.signingPrivateKey });
  const bytes = `{"bodyHash":"${sha256Hex('{"a":1,"b":2}')}","method":"POST","nodeId":"worker","nonce":"${nonce}","path":"${path}","schema":"wovent.mesh.signed-request.v1","timestamp":${now}}`;
  const signature = Buffer.from(headers['x-wovent-mesh-signature'] ?? '', 'base64url');
  assert.ok(
    verify(null, Buffer.from(bytes), createPublicKey(identity.signingPrivateKey), signature),
  );

  const sound = { headers, method: 'POST', path, body: { b: 2, a: 1 }, node, now: now + 90_000 };
  assert.deepEqual(verifyWorkerRequest(sound), { nonce, timestamp: now });
  const cases = [
    [{ now: now + 90_001 }, /authentication denied/],
    [{ now: now - 90_001 }, /authentication denied/],
    [{ node: { ...node, id: 'another' } }, /authentication denied/],
    [{ method: 'GET' }, /signature denied/],
    [{ path: '/api/ai/mesh/y' }, /signature denied/],
    [{ body: { a: 1, b: 3 } }, /signature denied/],
    [{ node: { ...workerIdentity(), id: node.id } }, /signature denied/],
  ] as const;
  for (const [changed, error] of cases)
    assert.throws(() => verifyWorkerRequest({ ...sound, ...changed }), error);
});

test('an envelope opens only for its worker and its context', () => {
  const { encryptionPrivateKey: key, encryptionPublicKey } = identity;
  const sealed = sealForWorker({ question: 'Why?' }, encryptionPublicKey, 'one');
  assert.deepEqual(openWorkerEnvelope(sealed, key, 'one'), { question: 'Why?' });
  assert.throws(() => openWorkerEnvelope(sealed, key, 'two'), /context mismatch/);
  assert.throws(
    () => openWorkerEnvelope({ ...sealed, context: 'two' }, key, 'two'),
    /authenticate/,
  );
  assert.throws(
    () => openWorkerEnvelope(sealed, workerIdentity().encryptionPrivateKey, 'one'),
    /authenticate/,
  );
});
