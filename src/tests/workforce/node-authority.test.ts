import assert from 'node:assert/strict';
import { createPublicKey, randomUUID, verify } from 'node:crypto';
import { readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  createNodeAuthority,
  type JobMode,
  SCOPES,
  type Scope,
  verifyJobReceipt,
  withSignedJob,
} from '../../node-runtime/workforce/node-authority.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import { refuses } from '../support/accounts.js';
import { CLUB, FAMILY, OWNER, openDataRoot } from '../support/sealed-organization.js';

const JOURNAL = 'wovent-owner-node/node-enrollments-and-audit.json';
const KEY = 'wovent-owner-node/software-node-ed25519-private.pem';
const NOT_ENROLLED = 'VESK node is not enrolled for this organization, employee and permission';
const NOT_PENDING = 'Work receipt does not match a pending authorized task';
const requester = { userId: OWNER, organizationId: CLUB, organizationRole: 'owner' } as const;
const elsewhere = { organizationId: FAMILY, requester: { ...requester, organizationId: FAMILY } };

function open(t: TestContext) {
  const data = openDataRoot(t);
  const clock = { now: Date.UTC(2030, 0, 1) };
  const start = () =>
    createNodeAuthority(data.root, { now: () => clock.now, isProcessAlive: (pid) => pid !== 7 });
  const authority = start();
  const asking = { organizationId: CLUB, requester, employeeId: randomUUID() };
  const enroll = (...scopes: Scope[]) => authority.enroll({ ...asking, scopes });
  const order = async (mode: JobMode = 'reason') => {
    const grant = await enroll('ai.reason', 'sheet.verify', 'calendar.draft', 'calendar.confirm');
    return { ...asking, grant, mode, task: 'Rinse the boats' };
  };
  const jobs = () => listOf(data.read(JOURNAL).jobs).map(fieldsOf);
  return { ...data, clock, start, authority, asking, enroll, order, jobs };
}

test('a grant lasts seven days, until it is revoked or another one takes its place', async (t) => {
  const { authority, asking, enroll, clock } = open(t);
  const ask = (scope: Scope) => authority.requireGrant({ ...asking, scope });
  const wide = await enroll('document.draft', 'ai.reason');
  clock.now += 1000;
  assert.deepEqual(await enroll('ai.reason', 'document.draft'), wide);
  const narrow = await enroll('ai.reason');
  await refuses(ask('document.draft'), 403, NOT_ENROLLED);
  for (const other of [elsewhere, { employeeId: randomUUID() }]) {
    const asked = authority.requireGrant({ ...asking, ...other, scope: 'ai.reason' });
    await refuses(asked, 403, NOT_ENROLLED);
  }
  clock.now += 604_799_999;
  assert.equal((await ask('ai.reason')).id, narrow.id);
  clock.now += 1;
  await refuses(ask('ai.reason'), 403, NOT_ENROLLED);

  const { id: grantId } = await enroll('ai.reason');
  await refuses(
    authority.revoke({ ...elsewhere, grantId }),
    404,
    'No enrollment for this organization',
  );
  const revoked = await authority.revoke({ ...asking, grantId });
  clock.now += 1000;
  assert.deepEqual(await authority.revoke({ ...asking, grantId }), revoked);
  await refuses(ask('ai.reason'), 403, NOT_ENROLLED);
  const { grants } = await authority.list(asking);
  assert.deepEqual(
    grants.map(({ revokedAt }) => revokedAt !== null),
    [true, false, true],
  );
  assert.deepEqual((await authority.list(elsewhere)).grants, []);
});

test('only the owner grants and revokes, and only scopes that make sense together', async (t) => {
  const { authority, asking, enroll } = open(t);
  for (const [scopes, message] of [
    [[], /^Only approved/],
    [SCOPES, /^Only approved/],
    [['ai.reason', 'ai.reason'], /^Only approved/],
    [['shell'], /^Only approved/],
    [['tests.fixed', 'ai.bridge.delegate'], /^Delegated external/],
    [['sheet.verify'], /^Independent sheet/],
    [['calendar.confirm', 'ai.reason'], /^Calendar confirmation/],
  ] as const) {
    await assert.rejects(authority.enroll({ ...asking, scopes }), { status: 400, message });
  }
  const { id: grantId } = await enroll('ai.reason');
  for (const [who, message] of [
    [{ organizationRole: 'admin' }, /^Only organization owner/],
    [{ organizationRole: 'editor' }, /^Verified organization administrator/],
    [{ organizationId: FAMILY }, /^Verified organization administrator/],
  ] as const) {
    const order = { ...asking, requester: { ...requester, ...who } };
    const refusal = { status: 403, message };
    await assert.rejects(authority.enroll({ ...order, scopes: ['ai.reason'] }), refusal);
    await assert.rejects(authority.revoke({ ...order, grantId }), refusal);
  }
});

test('a receipt verifies as it was signed, and in no other form', async (t) => {
  const { authority, asking, order, read, write } = open(t);
  const job = await authority.begin(await order());
  const running = read(JOURNAL);
  const signed = await authority.finish({ job, requester, result: { b: 1, a: 2 } });
  const { receipt, signature } = signed;
  assert.equal(receipt.resultSha256, sha256Hex('{"b":1,"a":2}'));
  const spki = Buffer.from(signed.publicKeySpki, 'base64url');
  const key = createPublicKey({ key: spki, format: 'der', type: 'spki' });
  assert.ok(
    verify(null, Buffer.from(JSON.stringify(receipt)), key, Buffer.from(signature, 'base64url')),
  );
  const ofJob = (jobId: string) =>
    verifyJobReceipt(authority, { ...asking, signed, jobId }, () => new Error('Another job'));
  assert.deepEqual(await ofJob(job.id), receipt);
  await assert.rejects(ofJob(randomUUID()), /Another job/);

  const { schema, ...rest } = receipt;
  for (const [changed, message] of [
    [{ receipt: { ...rest, schema } }, 'Node signature does not verify'],
    [{ receipt: { ...receipt, outcome: 'failed' } }, 'Node signature does not verify'],
    [{ signature: `${signature}!` }, 'Node signature does not verify'],
    [{ receipt: { ...receipt, hardwareAttested: true } }, 'Foreign or unsupported node receipt'],
    [{ signature: 'A'.repeat(181) }, 'Invalid signed VESK receipt'],
    [{ receipt: null }, 'Invalid signed VESK receipt'],
  ] as const) {
    const payload = { ...signed, ...changed };
    await assert.rejects(authority.verifySigned({ ...asking, payload }), { message });
  }
  const payload = signed;
  await refuses(
    authority.verifySigned({ ...elsewhere, payload }),
    400,
    'Invalid signed VESK receipt',
  );
  write(JOURNAL, running);
  const unrecorded = authority.verifySigned({ ...asking, payload });
  await refuses(unrecorded, 403, 'Signed receipt lacks a matching durable audit record');
});

test('a job needs a live grant, and is closed once, by whoever began it', async (t) => {
  const { authority, asking, order } = open(t);
  const sound = await order();
  await refuses(authority.begin({ ...sound, mode: 'sheet-audit' }), 403, 'Invalid node enrollment');
  const confirm = await authority.begin(await order('calendar-confirm'));
  const confirmed = {
    internalConfirmed: true,
    externalActionsExecuted: false,
    effectsExecuted: true,
  };
  const { receipt } = await authority.finish({ job: confirm, requester, result: confirmed });
  assert.deepEqual([receipt.outcome, receipt.localEffectsExecuted], ['completed-internal', true]);

  const job = await authority.begin(sound);
  const peer = await authority.begin(await order('sheet-peer-verify'));
  await authority.revoke({ ...asking, grantId: sound.grant.id });
  await refuses(authority.begin(sound), 403, 'Enrollment expired or revoked');
  const finish = { job, requester, result: confirmed };
  const revoked = authority.finish({ ...finish, job: peer });
  await refuses(revoked, 403, 'Calendar confirmation grant revoked before signature');
  const colleague = { ...requester, userId: randomUUID() };
  await refuses(authority.finish({ ...finish, requester: colleague }), 403, NOT_PENDING);
  assert.equal((await authority.finish(finish)).receipt.outcome, 'review-required');
  await refuses(authority.finish(finish), 403, NOT_PENDING);
});

test('work that fails before it is signed leaves a failed job', async (t) => {
  const { authority, order, jobs } = open(t);
  const error = new Error('x'.repeat(200));
  const fails = () => Promise.reject(error);
  await assert.rejects(withSignedJob(authority, await order(), fails), error);
  await assert.rejects(
    withSignedJob(authority, { ...(await order()), leaveOpen: true }, fails),
    error,
  );
  const late = withSignedJob(authority, await order(), (job) => job.sign({}).then(fails));
  await assert.rejects(late, error);
  assert.deepEqual(
    jobs().map(({ status }) => status),
    ['failed', 'running', 'review-required'],
  );
  assert.equal(jobs()[0]?.resultSha256, sha256Hex(`{"error":"${'x'.repeat(180)}"}`));
});

test('a start interrupts every job whose worker is not another living process', async (t) => {
  const { authority, order, read, write, jobs, clock, start } = open(t);
  const job = await authority.begin(await order());
  const aged = (minutes: number) => new Date(clock.now - minutes * 60_000).toISOString();
  const others = [
    { workerPid: 8, createdAt: aged(14) },
    { workerPid: 8, createdAt: aged(15) },
    { workerPid: 8, createdAt: 'some day' },
    { workerPid: 7 },
    { workerPid: undefined },
  ].map((fields) => Object.assign({}, job, fields, { id: randomUUID() }));
  write(JOURNAL, { ...read(JOURNAL), jobs: [job, ...others] });
  assert.deepEqual(await start().recoverInterrupted(), { interruptedJobs: 5 });
  assert.equal(jobs()[1]?.status, 'running');
  await assert.rejects(authority.finish({ job, requester, result: {} }), { status: 409 });
  write(JOURNAL, { ...read(JOURNAL), schema: 'another' });
  await assert.rejects(start().recoverInterrupted(), { message: 'Invalid node authority state' });
});

test('a damaged grant or job counts for nothing, stays in the file and stops nobody', async (t) => {
  const { authority, asking, order, read, write, start } = open(t);
  const sound = await order();
  const payload = await withSignedJob(authority, sound, (job) => job.sign({}));
  const running = await authority.begin(sound);
  const { grants, jobs } = read(JOURNAL);
  const [grant, job] = [listOf(grants)[0], listOf(jobs)[0]].map(fieldsOf);
  const damaged = {
    grants: [
      null,
      { ...grant, scopes: 'ai.reason' },
      { ...grant, employeeId: undefined, id: randomUUID() },
      { ...grant, expiresAt: '2999-01-01T00:00:00.000Z', id: randomUUID() },
    ],
    jobs: ['', { ...job, status: 'signed' }, { ...running, taskSha256: 5, id: randomUUID() }],
  };
  const journal = {
    ...read(JOURNAL),
    grants: [...listOf(grants), ...damaged.grants],
    jobs: [...listOf(jobs), ...damaged.jobs],
  };
  write(JOURNAL, journal);

  const restarted = start();
  assert.deepEqual(await restarted.recoverInterrupted(), { interruptedJobs: 1 });
  const { grants: listed } = await restarted.list(asking);
  assert.deepEqual(
    listed.map(({ id }) => id),
    [sound.grant.id],
  );
  const asked = restarted.requireGrant({ ...asking, scope: 'ai.reason' });
  assert.equal((await asked).id, sound.grant.id);
  assert.equal((await restarted.verifySigned({ ...asking, payload })).valid, true);

  await withSignedJob(restarted, sound, (next) => next.sign({}));
  await restarted.revoke({ ...asking, grantId: sound.grant.id });
  await refuses(restarted.requireGrant({ ...asking, scope: 'ai.reason' }), 403, NOT_ENROLLED);
  const kept = JSON.parse(JSON.stringify(damaged));
  const stored = read(JOURNAL);
  assert.deepEqual(listOf(stored.grants).slice(1), kept.grants);
  assert.deepEqual(listOf(stored.jobs).slice(2, -1), kept.jobs);
});

test('a receipt is checked against the journal as it is now, also after a backup came back', async (t) => {
  const { authority, asking, order, read, write } = open(t);
  const sound = await order();
  const sign = () => withSignedJob(authority, sound, (job) => job.sign({}));
  const verify = (payload: unknown) => authority.verifySigned({ ...asking, payload });
  const [first, second, third] = [await sign(), await sign(), await sign()];
  const journal = read(JOURNAL);
  const [, ...later] = listOf(journal.jobs);
  write(JOURNAL, { ...journal, jobs: [null, ...later.toReversed()] });
  for (const kept of [second, third, await sign()]) assert.equal((await verify(kept)).valid, true);
  await refuses(verify(first), 403, 'Signed receipt lacks a matching durable audit record');
});

test('two that start together share one key; a new key voids old grants and receipts, and a damaged one is named', async (t) => {
  const { root, authority, asking, order, start } = open(t);
  const [one, other] = await Promise.all([authority.identity(), start().identity()]);
  assert.equal(one.fingerprint, other.fingerprint);
  assert.equal(readdirSync(join(root, 'wovent-owner-node')).length, 1);
  if (process.platform !== 'win32') assert.equal(statSync(join(root, KEY)).mode & 0o777, 0o600);

  const before = await order();
  const payload = await withSignedJob(authority, before, (job) => job.sign({}));
  rmSync(join(root, KEY));
  const renewed = start();
  const wanted = { ...asking, scope: 'ai.reason' } as const;
  await refuses(renewed.requireGrant(wanted), 403, NOT_ENROLLED);
  const old = renewed.verifySigned({ ...asking, payload });
  await refuses(old, 403, 'Foreign or unsupported node receipt');
  const { id } = await renewed.enroll({ ...asking, scopes: before.grant.scopes });
  assert.equal((await renewed.requireGrant(wanted)).id, id);

  writeFileSync(join(root, KEY), '');
  await assert.rejects(start().identity(), { path: join(root, KEY) });
});
