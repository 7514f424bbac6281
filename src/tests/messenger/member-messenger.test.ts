import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createMessengerStore } from '../../node-runtime/messenger/member-messenger.js';
import { rotateOfflineOrganizationKey } from '../../node-runtime/telk-runtime/org-key-rotation.js';
import {
  REFUSED,
  type RosterDevice,
  type StoredMessage,
} from '../../public/messenger/message-format.js';
import {
  type MessengerIdentity,
  newMessengerIdentity,
  type SealOptions,
  sealMessengerMessage,
} from '../../public/messenger/messenger-crypto.js';
import { refuses } from '../support/accounts.js';
import { noteReads, watchDisk } from '../support/disk-calls.js';
import { refused } from '../support/node.js';
import { watchParsing } from '../support/parsing-turns.js';
import { madeUpOrganization, startTeam } from '../support/team.js';

const registration = ({ deviceId, boxPublicKey, signPublicKey }: MessengerIdentity) => ({
  deviceId,
  boxPublicKey,
  signPublicKey,
});

async function openRelay(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'wovent-messenger-'));
  t.after(() => rmSync(root, { recursive: true }));
  const { organizationId, members, principal, authorize, join: joinMember } = madeUpOrganization();
  const notify = t.mock.fn();
  const relay = createMessengerStore({ root, authorize, notify });
  const [ada, ben, cem] = [joinMember(), joinMember(), joinMember()];

  async function enrol(userId: string): Promise<MessengerIdentity> {
    const identity = await newMessengerIdentity();
    await relay.registerDevice(principal(userId), registration(identity));
    return identity;
  }
  const [adas, bens] = [await enrol(ada), await enrol(ben)];
  const seal = async (options: Partial<SealOptions> = {}) =>
    sealMessengerMessage({
      organizationId,
      conversationId: randomUUID(),
      recipientUserIds: [ben],
      senderUserId: ada,
      identity: adas,
      devices: (await relay.roster(principal(ada))).devices,
      text: 'k',
      ...options,
    });
  const file = join(root, 'member-messenger-v1', `${organizationId}.json`);
  return {
    root,
    file,
    relay,
    notify,
    members,
    as: principal,
    authorize,
    ada,
    ben,
    cem,
    adas,
    bens,
    enrol,
    seal,
  };
}

test('a device belongs to one member with one pair of keys, and a member has at most six', async (t) => {
  const { relay, as, ada, ben, adas, bens, members, enrol } = await openRelay(t);
  const own = registration(adas);
  assert.equal((await relay.registerDevice(as(ada), own)).alreadyRegistered, true);
  await refuses(relay.registerDevice(as(ben), own), 409, REFUSED.deviceBound);
  await refuses(
    relay.registerDevice(as(ada), { ...own, signPublicKey: bens.signPublicKey }),
    409,
    REFUSED.deviceBound,
  );
  for (const body of [
    null,
    { ...own, userId: ben },
    { ...own, boxPublicKey: { ...own.boxPublicKey, d: 'secret' } },
  ]) {
    await refuses(relay.registerDevice(as(ada), body), 400, 'Invalid device public identity');
  }
  const offCurve = { ...own, boxPublicKey: { ...own.boxPublicKey, y: own.boxPublicKey.x } };
  await refuses(
    relay.registerDevice(as(ada), offCurve),
    400,
    'Cryptographically invalid device public key',
  );

  const more = await Promise.allSettled(Array.from({ length: 6 }, () => enrol(ada)));
  assert.equal(more.filter(({ status }) => status === 'fulfilled').length, 5);
  await refuses(enrol(ada), 409, REFUSED.deviceLimit);
  await refuses(relay.revokeDevice(as(ben), adas.deviceId), 403, 'This device is not yours');
  await relay.revokeDevice(as(ada), adas.deviceId);
  await relay.revokeDevice(as(ada), adas.deviceId);
  await refuses(relay.registerDevice(as(ada), own), 409, REFUSED.deviceBound);
  await enrol(ada);

  members.delete(ben);
  const { devices } = await relay.roster(as(ada));
  assert.deepEqual(
    devices.map(({ userId }) => userId),
    Array(6).fill(ada),
  );
});

test('forged, altered, replayed and stale messages change nothing', async (t) => {
  const { file, relay, notify, as, ada, ben, cem, adas, bens, members, enrol, seal } =
    await openRelay(t);
  const first = await seal();
  assert.equal((await relay.accept(as(ada), first)).duplicate, false);
  const stale = await seal();
  const bensPhone = await enrol(ben);
  const good = await seal();
  const [envelope, ...envelopes] = good.payload.envelopes;
  const altered = (fields: object) => ({ ...good, payload: { ...good.payload, ...fields } });
  const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
  const badTime = 'Message timestamp outside offline retention window';
  const before = readFileSync(file, 'utf8');

  const cases: [sender: string, body: unknown, status: number, text: string][] = [
    [ada, { ...good, signature: 'short' }, 400, 'Invalid signed encrypted message'],
    [ada, altered({ senderUserId: ben }), 400, 'Unsupported signed message schema'],
    [ada, altered({ contentType: 'image' }), 400, 'Invalid signed conversation identifiers'],
    [ada, altered({ recipientUserIds: [ben, ben] }), 400, 'Invalid recipients'],
    [ada, altered({ createdAt: [good.payload.createdAt] }), 400, badTime],
    [ada, await seal({ at: inMinutes(6) }), 400, badTime],
    [ada, await seal({ at: inMinutes(-91 * 24 * 60) }), 400, badTime],
    [ada, altered({ envelopes: [] }), 400, 'Invalid encrypted device envelopes'],
    [ada, altered({ envelopes: [envelope, envelope] }), 400, 'Invalid encrypted device envelope'],
    [ada, await seal({ text: 'я'.repeat(4680) }), 400, 'Invalid encrypted device envelope'],
    [ada, await seal({ organizationId: randomUUID() }), 403, 'Cross-organization message denied'],
    [ada, altered({ recipientUserIds: [randomUUID()] }), 403, REFUSED.strangerAddressed],
    [ben, good, 403, REFUSED.strangerAddressed],
    [cem, first, 409, REFUSED.idTaken],
    [ada, await seal({ id: first.payload.id }), 409, REFUSED.idTaken],
    [cem, good, 403, REFUSED.senderNotEnrolled],
    [ada, await seal({ identity: bens }), 403, REFUSED.senderNotEnrolled],
    [ada, altered({ recipientUserIds: [ben, cem] }), 409, REFUSED.recipientWithoutDevice],
    [ada, stale, 409, REFUSED.staleEnvelopes],
    [
      ada,
      altered({ envelopes: [{ ...envelope, recipientUserId: ben }, ...envelopes] }),
      409,
      REFUSED.staleEnvelopes,
    ],
    [ada, altered({ conversationId: randomUUID() }), 403, REFUSED.badSignature],
    [ada, { ...good, signature: 'A'.repeat(74) }, 403, REFUSED.badSignature],
    [
      ada,
      await seal({ identity: { ...bensPhone, deviceId: adas.deviceId } }),
      403,
      REFUSED.badSignature,
    ],
  ];
  for (const [sender, body, status, text] of cases)
    await refuses(relay.accept(as(sender), body), status, text);
  assert.equal((await relay.accept(as(ada), first)).duplicate, true);
  members.delete(ben);
  await refuses(relay.accept(as(ada), good), 403, REFUSED.strangerAddressed);
  assert.equal(readFileSync(file, 'utf8'), before);
  assert.equal(notify.mock.callCount(), 1);
});

test('messages posted at once are all kept, a failed write keeps none, and each reader gets their own', async (t) => {
  const { root, authorize, relay, as, ada, ben, cem, adas, seal } = await openRelay(t);
  const messages = await Promise.all(Array.from({ length: 77 }, () => seal()));
  await Promise.all(messages.slice(1).map((message) => relay.accept(as(ada), message)));
  const mend = watchDisk(() => {
    throw new Error('Disk full');
  });
  await assert
    .rejects(relay.accept(as(ada), await seal({ text: 'never stored' })), /Disk full/)
    .finally(mend);
  await relay.accept(as(ada), messages[0]);
  await relay.revokeDevice(as(ada), adas.deviceId);

  for (const reader of [relay, createMessengerStore({ root, authorize })]) {
    const pages = [await reader.inbox(as(ben), 0), await reader.inbox(as(ben), 75)];
    assert.deepEqual(
      pages.map(({ cursor, total }) => [cursor, total]),
      [
        [75, 77],
        [77, 77],
      ],
    );
    const received = pages.flatMap((page) => page.messages);
    assert.deepEqual(
      received.map(({ payload, signature }) => JSON.stringify({ payload, signature })),
      [...messages.slice(1), messages[0]].map((message) => JSON.stringify(message)),
    );
    assert.equal(received[0]?.senderDevice?.deviceId, adas.deviceId);
    const others = await reader.inbox(as(cem), 0);
    assert.deepEqual([others.cursor, others.messages], [75, []]);
    assert.equal((await reader.inbox(as(ben), 500)).cursor, 77);

    // A mark that doesn't fit its cursor belongs to messages that were lost when the node was
    // restored. Their reader begins anew.
    const [first, last] = pages.map(({ mark }) => mark);
    const readOn = async (cursor: number, mark = '') =>
      (await reader.inbox(as(ben), cursor, mark)).cursor;
    assert.deepEqual(
      [await readOn(75, first), await readOn(77, last), await readOn(77, first)],
      [77, 77, 0],
    );
    assert.equal(await readOn(78, last), 0);
  }
});

test('a reader begins anew after a restore, even where the same message stands again', async (t) => {
  const { file, relay, as, ada, ben, seal } = await openRelay(t);
  const [first, second, later] = [await seal(), await seal(), await seal()];
  const backup = readFileSync(file);
  await relay.accept(as(ada), first);
  await relay.accept(as(ada), second);
  const { cursor, mark } = await relay.inbox(as(ben), 0);
  writeFileSync(file, backup);
  await relay.accept(as(ada), later);
  await relay.accept(as(ada), second);
  assert.equal((await relay.inbox(as(ben), cursor, mark)).cursor, 0);
});

test('a file changed from outside is read again: full, it takes only repeats; damaged, nothing', async (t) => {
  const { file, relay, as, ada, seal } = await openRelay(t);
  const [first, next] = [await seal(), await seal()];
  await relay.accept(as(ada), first);
  const stored = JSON.parse(readFileSync(file, 'utf8')) as { readonly messages: readonly object[] };
  writeFileSync(
    file,
    JSON.stringify({ ...stored, messages: Array(4000).fill(stored.messages[0]) }),
  );
  await refuses(
    relay.accept(as(ada), next),
    507,
    'Encrypted organization inbox retention limit reached',
  );
  assert.equal((await relay.accept(as(ada), first)).duplicate, true);

  writeFileSync(file, JSON.stringify({ ...stored, messages: null }));
  await refuses(relay.accept(as(ada), next), 500, 'Messenger storage integrity invalid');
});

test('while a full messenger is read, the node serves others, whatever a device’s key holds', async (t) => {
  const { file, relay, as, ada, cem, seal } = await openRelay(t);
  const { boxPublicKey, ...odd } = registration(await newMessengerIdentity());
  const ext = { messages: [{}] };
  await relay.registerDevice(as(cem), { ...odd, boxPublicKey: { ...boxPublicKey, ext } });
  await relay.accept(as(ada), await seal());
  const stored = JSON.parse(readFileSync(file, 'utf8'));
  const [{ payload, ...others }] = stored.messages;
  const long = { ...payload.envelopes[0], ciphertext: 'x'.repeat(12_000) };
  const envelopes = Array.from({ length: 5 }, () => long);
  const messages = Array.from({ length: 200 }, () => ({
    payload: { ...payload, envelopes },
    ...others,
  }));
  writeFileSync(file, JSON.stringify({ ...stored, messages }));

  const turns = watchParsing(t);
  assert.equal((await relay.inbox(as(ada), 150)).messages.length, 50);
  assert.ok(turns() > 10, `parsed in ${turns()} turns`);

  // From now on it grows. A copy that is made meanwhile may end with the start of the next message, or
  // have the rest of that behind its own end.
  const sent = await Promise.all([seal(), seal(), seal(), seal()]);
  for (const message of sent) await relay.accept(as(ada), message);
  const text = readFileSync(file, 'utf8');
  const held = JSON.parse(text) as { readonly messages: readonly StoredMessage[] };
  assert.deepEqual(
    held.messages.slice(messages.length).map(({ payload }) => payload),
    sent.map(({ payload }) => payload),
  );
  for (const copy of [`${text.slice(0, -2)},{`, `${text}"payload":{}}]}`]) {
    writeFileSync(file, copy);
    assert.equal((await relay.inbox(as(ada), 150)).total, held.messages.length);
  }
});

test('over HTTP the relay answers its members privately, and a removed one not at all', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron', 'Ben Okri');
  const [ada, ben] = people;
  const base = `/api/orgs/${orgId}/messenger`;
  const [adas, bens] = [await newMessengerIdentity(), await newMessengerIdentity()];
  await node.call('POST', base, ada.token, registration(adas));
  await node.call('POST', `${base}/devices`, ben.token, registration(bens));
  const message = await sealMessengerMessage({
    organizationId: orgId,
    conversationId: randomUUID(),
    recipientUserIds: [ada.id],
    senderUserId: ben.id,
    identity: bens,
    devices: (await node.call('GET', base, ben.token)).devices as RosterDevice[],
    text: 'The boathouse code is 4711',
  });
  const posted = await node.ask('POST', `${base}/messages`, ben.token, JSON.stringify(message));
  assert.deepEqual(
    [posted.status, posted.headers.get('cache-control')],
    [201, 'private, no-store'],
  );

  const tooLong = 'Encrypted message exceeds request limit';
  const cases: [
    method: string,
    ending: string,
    body: string | undefined,
    status: number,
    text: string,
  ][] = [
    ['GET', '/messages', undefined, 405, 'Unsupported messenger method'],
    ['GET', `/devices/${bens.deviceId}`, undefined, 405, 'Unsupported messenger method'],
    ['GET', '/inbox?cursor=1.5', undefined, 400, 'Invalid message cursor'],
    ['POST', '/messages', '{', 400, 'Invalid encrypted messenger JSON'],
    ['POST', '/messages', ' '.repeat(65_537), 413, tooLong],
    ['POST', '/devices', ' '.repeat(2301), 413, tooLong],
    ['DELETE', `/${adas.deviceId}`, undefined, 403, 'This device is not yours'],
  ];
  for (const [method, ending, body, ...refusal] of cases) {
    assert.deepEqual(
      await refused(await node.ask(method, base + ending, ben.token, body)),
      refusal,
    );
  }
  const foreign = await node.ask('GET', base, ben.token, undefined, {
    origin: 'https://elsewhere.example',
  });
  assert.deepEqual(await refused(foreign), [403, 'Cross-origin encrypted messaging denied']);

  const removal = { root: node.root, organizationId: orgId, removeUserId: ben.id };
  await node.restart(() =>
    rotateOfflineOrganizationKey({ ...removal, offlineExclusive: true, ownerConfirmed: true }),
  );
  assert.equal((await node.ask('GET', `${base}/inbox`, ben.token)).ok, false);
  assert.equal((await node.call('GET', `${base}/inbox`, ada.token)).total, 1);
});

test('who has everything has no file read, even if the files of all organizations don’t fit into memory', async (t) => {
  const { root, file, relay, authorize, as, ada, seal } = await openRelay(t);
  await relay.accept(as(ada), await seal());
  const other = madeUpOrganization();
  const small = createMessengerStore({ root, authorize, memoryBytes: 1 });
  const ask = async () => {
    // Another organization's file takes the place of this one.
    await small.roster(other.principal(other.join()));
    const { devices } = await small.roster(as(ada));
    const { cursor, mark, messages } = await small.inbox(as(ada), 1);
    return { devices: devices.length, cursor, mark, messages: messages.length };
  };
  const { mark } = await relay.inbox(as(ada), 1);
  const everything = { devices: 2, cursor: 1, mark, messages: 0 };
  assert.deepEqual(await ask(), everything);
  const reads = noteReads(t);
  assert.deepEqual(await ask(), everything);
  assert.deepEqual(reads, []);

  await relay.accept(as(ada), await seal());
  assert.equal((await small.inbox(as(ada), 1, mark)).messages.length, 1, 'it misses no message');
  assert.deepEqual([...new Set(reads)], [file]);
});
