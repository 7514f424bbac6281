import assert from 'node:assert/strict';
import { createDecipheriv, hkdfSync } from 'node:crypto';
import { mkdirSync, readFileSync, rmdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  recoverOfflineOrgKeyRotation,
  rotateOfflineOrganizationKey,
} from '../../node-runtime/telk-runtime/org-key-rotation.js';
import { bridgeOn, fileOf, openBridge, VIEWER } from '../support/bridge.js';
import { watchDisk } from '../support/disk-calls.js';
import { watchFlushes } from '../support/power-cut.js';
import { API_KEY, startProviders } from '../support/providers.js';
import {
  BEN,
  CLEO,
  CLUB,
  type DataRoot,
  OWNER,
  openDataRoot,
  writeAccounts,
} from '../support/sealed-organization.js';
import { until } from '../support/until.js';

const COMMON = { scope: 'organization' };
const bytesOf = (text: unknown) => Buffer.from(String(text), 'base64url');

test('each member sees their own connections, and of the organization’s what the role allows', async (t) => {
  const { connect, disconnect, listed } = await openBridge(t);
  await connect(OWNER, COMMON);
  await connect(OWNER, { ...COMMON, provider: 'gemini', enabledForMembers: true });
  await connect(VIEWER, { provider: 'ollama', apiKey: '', model: 'm'.repeat(111) });
  await connect(BEN);
  assert.deepEqual(await Promise.all([OWNER, CLEO, BEN, VIEWER].map(listed)), [
    ['organization openai', 'organization gemini'],
    ['organization gemini'],
    ['personal openai', 'organization gemini'],
    ['personal ollama'],
  ]);

  await assert.rejects(disconnect(CLEO, COMMON), { status: 403 });
  await assert.rejects(disconnect(BEN, { provider: '../gemini' }), { status: 400 });
  assert.equal((await disconnect(CLEO)).disconnected, true);
  assert.equal((await listed(BEN)).length, 2);
  await disconnect(OWNER, COMMON);
  assert.deepEqual(await listed(OWNER), ['organization gemini']);
});

test('an invalid connection is not stored', async (t) => {
  const { connect, snapshot } = await openBridge(t);
  for (const [input, status, message] of [
    [{ provider: 'copilot' }, 400, /Unsupported provider or explicit consent/],
    [{ consent: 'true' }, 400, /Unsupported provider or explicit consent/],
    [{ scope: '..' }, 400, /Unsupported provider or explicit consent/],
    [COMMON, 403, /Only the organization owner/],
    [{ model: 'm' }, 400, /Valid provider model ID/],
    [{ apiKey: 'k'.repeat(1001) }, 400, /API credential required/],
    [{ provider: 'ollama' }, 400, /must not receive a remote credential/],
    [{ enabledForMembers: 'true' }, 400, /must be true or false/],
    [{ allowVeskDelegation: true }, 400, /require Organization-provided/],
  ] as const) {
    await assert.rejects(connect(CLEO, input), { status, message });
  }
  assert.equal(snapshot().size, 0);
});

test('an envelope opens by its documented keys alone, and only in its own slot', async (t) => {
  const { root, key, connect, disconnect, listed, run, read, write } = await openBridge(t);
  await connect(BEN);
  const envelope = read(fileOf(BEN));
  const derived = hkdfSync('sha256', key, CLUB, `wovent-ai-bridge-v1|personal|${BEN}`, 32);
  const plain = createDecipheriv('aes-256-gcm', Buffer.from(derived), bytesOf(envelope.iv))
    .setAAD(Buffer.from(`${CLUB}|personal|${BEN}|openai|bridge-v1`))
    .setAuthTag(bytesOf(envelope.tag));
  assert.equal(
    `${plain.update(bytesOf(envelope.data), undefined, 'utf8')}${plain.final('utf8')}`,
    `{"provider":"openai","scope":"personal","model":"model-1","apiKey":"${API_KEY}","enabledForMembers":false,"allowVeskDelegation":false,"addedAt":"2030-01-02T03:04:05.000Z","addedBy":"${BEN}"}`,
  );
  if (process.platform !== 'win32') assert.equal(statSync(join(root, fileOf(BEN))).mode & 0o77, 0);

  for (const [subject, provider, content, message] of [
    [BEN, 'xai', envelope, /envelope is inconsistent/],
    [BEN, 'xai', { ...envelope, provider: 'xai' }, /integrity check failed/],
    [CLEO, 'openai', { ...envelope, subject: CLEO }, /integrity check failed/],
    [BEN, 'openai', { ...envelope, tag: '' }, /integrity check failed/],
    [BEN, 'openai', '{', /record unreadable/],
  ] as const) {
    write(fileOf(subject, provider), content);
    const before = await listed(subject);
    assert.ok(before.includes(`damaged personal ${provider}`));
    await assert.rejects(run(subject, { provider }), { status: 409, message });
    await disconnect(subject, { provider });
    assert.equal((await listed(subject)).length, before.length - 1);
  }
});

test('a damaged connection keeps nobody from the others, nor the employees from the local model', async (t) => {
  const { root, connect, disconnect, listed, run, infer, write, removeKey } = await openBridge(t);
  const shared = { ...COMMON, enabledForMembers: true };
  await connect(BEN);
  await connect(OWNER, { ...shared, provider: 'gemini' });
  write(fileOf(CLUB, 'gemini'), '');
  assert.deepEqual(await listed(BEN), ['personal openai']);
  await run(BEN);
  assert.equal(await infer(), null);
  await connect(OWNER, { ...COMMON, allowVeskDelegation: true });
  assert.ok(await infer());
  assert.deepEqual(await listed(OWNER), ['organization openai', 'damaged organization gemini']);

  // A file that can't be read may still hold a sound, delegated connection.
  await disconnect(OWNER, { ...COMMON, provider: 'gemini' });
  mkdirSync(join(root, fileOf(CLUB, 'gemini')));
  await assert.rejects(infer(), { status: 409, message: /record unreadable/ });
  await assert.rejects(listed(OWNER), { status: 409, message: /record unreadable/ });
  rmdirSync(join(root, fileOf(CLUB, 'gemini')));
  removeKey();
  await assert.rejects(infer(), { status: 503 });
  await assert.rejects(listed(OWNER), { status: 503 });
});

test('a change of a connection goes before the calls that wait', async (t) => {
  const { providers, asked, connect, disconnect, run } = await openBridge(t);
  await connect(OWNER, { ...COMMON, enabledForMembers: true });
  const first = run(BEN, COMMON);
  const answer = await providers.hold();
  asked.roles = 0;
  const waiting = [run(BEN, COMMON), run(CLEO, COMMON)].map((each) =>
    assert.rejects(each, /not connected in the selected scope/),
  );
  const disconnected = disconnect(OWNER, COMMON);
  await until(() => asked.roles >= 3);
  answer();
  await Promise.all([first, disconnected, ...waiting]);
  assert.equal(providers.requests.length, 1);
});

test('a power cut does not bring back a delegation that the owner has ended', async (t) => {
  const { root, connect, disconnect } = await openBridge(t);
  await connect(OWNER, { ...COMMON, allowVeskDelegation: true });
  const leave = await watchFlushes(t, root);
  await disconnect(OWNER, COMMON);
  const left = openDataRoot(t);
  leave(left.root);
  assert.deepEqual([...left.snapshot().keys()], []);
});

test('at every step on the disk the credential and the ledger are whole', async (t) => {
  const { root, connect, run, ledger } = await openBridge(t);
  await connect(BEN);
  await run(BEN);
  const files = [fileOf(BEN), fileOf(BEN, 'openai-audit')].map((path) => join(root, path));
  t.after(
    watchDisk((target) => {
      assert.ok(!files.includes(String(target)), 'written in place');
      for (const file of files) JSON.parse(readFileSync(file, 'utf8'));
    }),
  );
  await connect(BEN, { model: 'model-2' });
  assert.equal((await run(BEN)).model, 'model-2');
  assert.equal(ledger(BEN).length, 2);
});

test('the others’ connections outlive a member’s removal, wherever it is cut short', async (t) => {
  await startProviders(t);
  const bridgeOf = (data: DataRoot) => bridgeOn(data, () => bytesOf(data.organization().secret));
  const order = { organizationId: CLUB, offlineExclusive: true };
  const remove = ({ root }: DataRoot) =>
    rotateOfflineOrganizationKey({ ...order, root, removeUserId: BEN, ownerConfirmed: true });
  const data = openDataRoot(t);
  writeAccounts(data);
  const { connect, run, listed, infer } = bridgeOf(data);
  await connect(OWNER, { ...COMMON, allowVeskDelegation: true });
  await Promise.all([connect(CLEO), connect(BEN)]);
  await run(CLEO);
  data.write(fileOf(VIEWER), 'damaged');
  data.write(fileOf(VIEWER, 'xai'), data.read(fileOf(CLEO)));
  data.write(join(fileOf(VIEWER), '../../stray file'), '');
  const before = data.snapshot();

  // What a kill would leave before each change to the disk, once the journal stands.
  const moments: ReadonlyMap<string, string>[] = [];
  const stopWatching = watchDisk((_, target) => {
    if (String(target).endsWith('.json')) moments.push(data.snapshot());
  });
  await remove(data).finally(stopWatching);

  const after = data.snapshot();
  assert.deepEqual(
    [...before.keys()].filter((path) => before.get(path) !== after.get(path)),
    ['wovent-accounts.json', fileOf(CLUB), fileOf(CLEO)],
  );
  await run(CLEO);
  assert.ok(await infer());
  assert.deepEqual(await listed(BEN), ['damaged personal openai']);

  let recoveries = 0;
  for (const files of moments) {
    const left = openDataRoot(t);
    for (const [path, bytes] of files) left.write(path, Buffer.from(bytes, 'base64'));
    const { recovered } = await recoverOfflineOrgKeyRotation({ ...order, root: left.root });
    recoveries += Number(recovered);
    assert.equal((await bridgeOf(left).listed(BEN)).length, 1);
    await remove(left);
    assert.deepEqual(await bridgeOf(left).listed(OWNER), ['organization openai']);
    assert.deepEqual(await bridgeOf(left).listed(CLEO), ['personal openai']);
  }
  assert.equal(recoveries, 3);
});
