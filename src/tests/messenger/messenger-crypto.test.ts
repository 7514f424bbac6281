import assert from 'node:assert/strict';
import {
  createDecipheriv,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  KeyObject,
  randomUUID,
  verify,
} from 'node:crypto';
import { test } from 'node:test';
import { fitsRelay } from '../../public/messenger/message-format.js';
import {
  type MessengerIdentity,
  newMessengerIdentity,
  openMessengerMessage,
  type SealOptions,
  sealMessengerMessage,
} from '../../public/messenger/messenger-crypto.js';

const deviceOf = async (userId: string) => ({ ...(await newMessengerIdentity()), userId });

const [organizationId, conversationId, ada, ben] = [
  randomUUID(),
  randomUUID(),
  randomUUID(),
  randomUUID(),
];
const [laptop, phone, bens, outsider] = [
  await deviceOf(ada),
  await deviceOf(ada),
  await deviceOf(ben),
  await deviceOf(randomUUID()),
];

const seal = (options: Partial<SealOptions> = {}) =>
  sealMessengerMessage({
    organizationId,
    conversationId,
    recipientUserIds: [ben, ben],
    senderUserId: ada,
    identity: laptop,
    devices: [phone, outsider, bens, laptop],
    text: '  Привет 👋\n',
    ...options,
  });

test('a message opens on every device of its participants, and unaltered only', async () => {
  const record = await seal();
  const open = (identity: MessengerIdentity, others = {}) =>
    openMessengerMessage({ record, organizationId, identity, senderDevice: laptop, ...others });
  for (const device of [laptop, phone, bens]) assert.equal(await open(device), 'Привет 👋');
  assert.deepEqual(record.payload.recipientUserIds, [ben]);
  assert.equal(new Set(record.payload.envelopes.map(({ iv }) => iv)).size, 3);

  await assert.rejects(open(outsider), /encrypted for another device/);
  await assert.rejects(open(bens, { organizationId: randomUUID() }), /cannot be verified/);
  await assert.rejects(open(bens, { senderDevice: phone }), /cannot be verified/);
  const { id, ...rest } = record.payload;
  for (const payload of [
    { ...rest, id },
    { ...record.payload, conversationId: randomUUID() },
  ]) {
    await assert.rejects(
      open(bens, { record: { ...record, payload } }),
      /signature verification failed/,
    );
  }
  await assert.rejects(crypto.subtle.exportKey('jwk', laptop.boxPrivate));
});

test('another implementation can verify and open a message from its documented form', async () => {
  const { payload, signature } = await seal();
  const bytes = (text: string) => Buffer.from(text, 'base64url');
  const publicKey = (key: object) => createPublicKey({ key: { ...key }, format: 'jwk' });
  const signer = { key: publicKey(laptop.signPublicKey), dsaEncoding: 'ieee-p1363' } as const;
  assert(verify('sha256', Buffer.from(JSON.stringify(payload)), signer, bytes(signature)));

  const envelope = payload.envelopes[1];
  assert(envelope);
  const context = `wovent-member-message-v1|${organizationId}|${payload.id}|${laptop.deviceId}|${bens.deviceId}`;
  const shared = diffieHellman({
    privateKey: KeyObject.from(bens.boxPrivate),
    publicKey: publicKey(laptop.boxPublicKey),
  });
  const key = Buffer.from(hkdfSync('sha256', shared, bytes(envelope.salt), context, 32));
  const decipher = createDecipheriv('aes-256-gcm', key, bytes(envelope.iv));
  decipher.setAAD(Buffer.from(context)).setAuthTag(bytes(envelope.ciphertext).subarray(-16));
  const plain = [decipher.update(bytes(envelope.ciphertext).subarray(0, -16)), decipher.final()];
  assert.equal(Buffer.concat(plain).toString(), 'Привет 👋');
});

test('sealing refuses what could not be delivered', async () => {
  const many = (count: number) =>
    Array.from({ length: count }, () => ({ ...bens, deviceId: randomUUID() }));
  const cases: [Partial<SealOptions>, RegExp][] = [
    [{ conversationId: 'chat' }, /identity required/],
    [{ text: ' \n' }, /1–6000 characters/],
    [{ text: 'a'.repeat(6001) }, /1–6000 characters/],
    [{ recipientUserIds: [ben, ada] }, /Choose other members/],
    [{ recipientUserIds: [] }, /Choose other members/],
    [{ devices: [phone, bens] }, /must be registered/],
    [{ devices: [laptop, ...many(48)] }, /must be registered/],
    [{ devices: [laptop] }, /Recipient has not enrolled/],
  ];
  for (const [options, refusal] of cases) await assert.rejects(seal(options), refusal);

  const fits = async (text: string, devices: number) =>
    fitsRelay(await seal({ text, devices: [laptop, ...many(devices - 1)] }));
  assert.deepEqual(
    [await fits('a'.repeat(6000), 7), await fits('a'.repeat(6000), 8)],
    [true, false],
  );
  assert.deepEqual(
    [await fits(`${'я'.repeat(4679)}a`, 2), await fits('я'.repeat(4680), 2)],
    [true, false],
  );
});
