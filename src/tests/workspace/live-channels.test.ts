import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { connect } from 'node:net';
import { test } from 'node:test';
import { roomProof } from '../../node-runtime/common/envelopes.js';
import { secureSignalingTransport } from '../../node-runtime/http/trusted-signaling-transport.js';
import { type LiveSocket, openLiveSocket } from '../support/live-socket.js';
import {
  ask,
  ORGANIZATION,
  type RelayNode,
  type RelayOptions,
  sealedTask,
  tokenOf,
  withRelayNode,
} from '../support/relay-node.js';

const key = randomBytes(32);
const proof = roomProof(key);

const withNode = (work: (node: RelayNode) => Promise<void>, options?: RelayOptions) =>
  withRelayNode(() => key, work, options);

const subscription = (member = 'anna') => ({
  type: 'subscribe',
  id: ORGANIZATION,
  proof,
  token: tokenOf(member),
});
const REVOKED = [1008, 'Realtime membership or workspace key revoked'];
const REJECTED = [1008, 'Transfer protocol rejected'];

test('subscribers hear of each change until they may not any more', () =>
  withNode(
    async (node) => {
      const push = () =>
        ask(node.address, proof, { body: { messages: [sealedTask(key, 'Book the hall')] } });
      await push();
      node.members.set('bea', 'viewer').set('carl', 'admin');
      const subscribe = async (member: string): Promise<LiveSocket> => {
        const socket = await openLiveSocket(node.address, '/api/realtime');
        socket.send(subscription(member));
        assert.deepEqual(await socket.next(), {
          type: 'subscribed',
          workspace: ORGANIZATION,
          total: 1,
        });
        return socket;
      };
      const [anna, bea, carl] = await Promise.all(['anna', 'bea', 'carl'].map(subscribe));
      assert.ok(anna && bea && carl);
      // A second subscription on the same connection is ignored.
      anna.send(subscription());
      carl.close();
      await carl.ended;
      node.members.delete('bea');
      await push();
      assert.deepEqual(await anna.next(), { type: 'changed', total: 2 });
      assert.deepEqual(await bea.ended, REVOKED);

      // A subscriber with the old proof is disconnected after a key change, even when nothing else
      // happens.
      await node.rooms.writeRoom(ORGANIZATION, { proof: roomProof(randomBytes(32)), messages: [] });
      assert.deepEqual(await anna.ended, REVOKED);
    },
    { patienceMs: 300 },
  ));

test('one member can have a hundred windows, and others have theirs all the same', () =>
  withNode(async (node) => {
    await ask(node.address, proof, { body: { messages: [sealedTask(key, 'Book the hall')] } });
    node.members.set('bea', 'viewer');
    const open = async (member: string): Promise<LiveSocket> => {
      const socket = await openLiveSocket(node.address, '/api/realtime');
      socket.send(subscription(member));
      return socket;
    };
    const windows = await Promise.all(Array.from({ length: 100 }, () => open('anna')));
    for (const window of windows) assert.equal((await window.next()).type, 'subscribed');
    assert.equal((await (await open('anna')).next()).type, 'subscribed');
    assert.deepEqual(await Promise.race(windows.map(({ ended }) => ended)), REVOKED);
    assert.equal((await (await open('bea')).next()).type, 'subscribed');
  }));

test('a connection without a valid subscription ends', () =>
  withNode(
    async ({ address, rooms }) => {
      const silent = await openLiveSocket(address, '/api/realtime');
      const noRoom = await openLiveSocket(address, '/api/realtime');
      noRoom.send(subscription());
      assert.deepEqual(await noRoom.ended, REVOKED);
      await rooms.writeRoom(ORGANIZATION, { proof, messages: [] });
      for (const frame of [
        '{"type":',
        'null',
        { ...subscription(), more: 1 },
        { ...subscription(), token: 'x'.repeat(15) },
        { ...subscription(), proof: roomProof(randomBytes(32)) },
        subscription('nobody'),
      ]) {
        const socket = await openLiveSocket(address, '/api/realtime');
        socket.send(frame);
        assert.deepEqual(await socket.ended, REVOKED, JSON.stringify(frame));
      }
      const long = await openLiveSocket(address, '/api/realtime');
      long.send('x'.repeat(4097));
      assert.equal((await long.ended)[0], 1009);
      assert.deepEqual(await silent.ended, [1008, 'Authentication timeout']);
    },
    { patienceMs: 500 },
  ));

test('only known channels take connections, and only from pages that they trust', () =>
  withNode(async ({ address }) => {
    const { host } = new URL(address);
    for (const [path, headers, admitted] of [
      ['/api/realtime?x=1', { origin: `http://${host}` }, true],
      ['/api/realtime', { origin: 'https://example.org' }, false],
      ['/api/realtime', { origin: 'null' }, false],
      ['/api/realtime', { 'x-forwarded-for': '203.0.113.9' }, false],
      ['/api/node-transfer', {}, true],
      ['/api/node-transfer', { origin: 'http://localhost' }, true],
      ['/api/node-transfer', { origin: 'https://example.org' }, false],
      ['/api/meetings/signal', {}, false],
      ['//', {}, false],
    ] as const) {
      const attempt = openLiveSocket(address, path, headers);
      if (admitted) (await attempt).close();
      else
        await assert.rejects(attempt, { code: 'ECONNRESET' }, `${path} ${JSON.stringify(headers)}`);
    }
    // A peer that resets its connection in the middle of a frame ends nothing but itself.
    for (const path of ['/api/realtime', '/api/node-transfer', '/nowhere']) {
      const { port } = new URL(address);
      const socket = connect(Number(port), '127.0.0.1');
      socket.on('error', () => undefined);
      socket.write(
        `GET ${path} HTTP/1.1\r\nHost: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n` +
          'Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n\x81\xfe',
      );
      await new Promise((resolve) => setTimeout(resolve, 20));
      socket.resetAndDestroy();
    }
    (await openLiveSocket(address, '/api/realtime')).close();
  }));

test('whoever sends frames by the thousand loses the connection, so that others are served', () =>
  withNode(async ({ address, rooms }) => {
    await rooms.writeRoom(ORGANIZATION, { proof, messages: [] });
    const anna = await openLiveSocket(address, '/api/realtime');
    anna.send(subscription());
    assert.equal((await anna.next()).type, 'subscribed');
    for (let count = 0; count < 5000; count += 1) anna.send('');
    // Whoever still has a connection ends it with a farewell, and 1005.
    anna.close();
    assert.deepEqual(await anna.ended, [1006, '']);
  }));

test('a frame in thousands of parts, which would take much memory, ends its connection', () =>
  withNode(async ({ address }) => {
    const socket = connect(Number(new URL(address).port), '127.0.0.1');
    let answer = '';
    socket.setEncoding('latin1').on('data', (part: string) => {
      answer += part;
    });
    socket.write(
      'GET /api/node-transfer HTTP/1.1\r\nHost: node\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n' +
        'Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n',
    );
    // The first part of a text, and then one letter after the other, without an end.
    const part = (opcode: number) => Buffer.from([opcode, 0x81, 0, 0, 0, 0, 0x78]);
    socket.write(Buffer.concat([part(1), ...Array.from({ length: 5000 }, () => part(0))]));
    await once(socket, 'end');
    assert.ok(!answer.includes('Authentication required'), 'it was ended only for its silence');
    socket.destroy();
  }));

test('a live connection is trusted for how it arrived, not for what it says', () => {
  const env = {
    WOVENT_TRUSTED_TLS_PROXY: '1',
    WOVENT_TRUSTED_TLS_PROXY_IPS: '::ffff:10.0.0.7 , x',
  };
  const https = { 'x-forwarded-proto': 'https' };
  for (const [socket, headers, settings, transport] of [
    [{ encrypted: true, remoteAddress: '203.0.113.9' }, { forwarded: 'x' }, {}, 'direct-tls'],
    [{ remoteAddress: '::ffff:127.0.0.1' }, {}, {}, 'owner-loopback'],
    [{ remoteAddress: '127.0.0.1' }, { 'x-forwarded-for': '' }, {}, null],
    [{ remoteAddress: '10.0.0.7' }, https, env, 'explicitly-allowlisted-https-proxy'],
    [{ remoteAddress: '10.0.0.7' }, { 'x-forwarded-proto': 'http' }, env, null],
    [{ remoteAddress: '10.0.0.8' }, https, env, null],
    [{ remoteAddress: 'x' }, https, env, null],
    [{ remoteAddress: '10.0.0.7' }, https, { ...env, WOVENT_TRUSTED_TLS_PROXY: 'true' }, null],
  ] as const) {
    const request = { socket, headers } as unknown as Parameters<
      typeof secureSignalingTransport
    >[0];
    assert.deepEqual(secureSignalingTransport(request, { env: settings }), {
      allowed: transport !== null,
      transport: transport ?? 'remote-plaintext-or-untrusted-proxy',
    });
  }
});

const sealed = (to: string, seq: number) => ({
  type: 'sealed',
  to,
  seq,
  iv: 'i'.repeat(16),
  data: 'd'.repeat(24),
});

async function register(
  { address }: RelayNode,
  member = 'anna',
  deviceId: string = randomUUID(),
): Promise<LiveSocket & { readonly deviceId: string }> {
  const socket = await openLiveSocket(address, '/api/node-transfer');
  socket.send({ type: 'register', orgId: ORGANIZATION, deviceId, token: tokenOf(member) });
  return { ...socket, deviceId };
}

test('devices that are online together pass each other sealed frames', () =>
  withNode(async (node) => {
    node.members.set('vera', 'viewer');
    const laptop = await register(node);
    const { deviceId } = laptop;
    const registered = { type: 'registered', orgId: ORGANIZATION };
    assert.deepEqual(await laptop.next(), { ...registered, deviceId, peers: [] });
    const phone = await register(node, 'vera');
    assert.deepEqual(await phone.next(), {
      ...registered,
      deviceId: phone.deviceId,
      peers: [deviceId],
    });
    assert.deepEqual(await laptop.next(), { type: 'peer-joined', deviceId: phone.deviceId });
    assert.deepEqual([node.transfer.activeOrganizations, node.transfer.activeDevices], [1, 2]);

    const { to: _, ...frame } = sealed(phone.deviceId, 1);
    laptop.send(sealed(phone.deviceId, 1));
    laptop.send(sealed(randomUUID(), 2));
    assert.deepEqual(await phone.next(), { ...frame, from: deviceId });
    assert.equal((await laptop.next()).type, 'peer-unavailable');
    phone.send({ type: 'ping' });
    assert.deepEqual(await phone.next(), { type: 'pong' });

    // The same browser profile in a second window has to wait for its turn.
    assert.deepEqual(await (await register(node, 'anna', deviceId)).ended, REJECTED);
    // A viewer receives all frames and may send none.
    phone.send(sealed(deviceId, 1));
    assert.deepEqual(await phone.ended, REJECTED);
    assert.deepEqual(await laptop.next(), { type: 'peer-left', deviceId: phone.deviceId });

    // Somebody who was removed gets no further frame.
    const tablet = await register(node, 'vera');
    await tablet.next();
    await laptop.next();
    node.members.delete('vera');
    laptop.send(sealed(tablet.deviceId, 3));
    assert.deepEqual(await tablet.ended, REJECTED);
  }));

test('the device channel ends a connection that breaks its rules', async () => {
  let now = 0;
  await withNode(
    async (node) => {
      const silent = await openLiveSocket(node.address, '/api/node-transfer');
      const peer = randomUUID();
      for (const frames of [
        ['nonsense'],
        [sealed(peer, 2), sealed(peer, 2)],
        [{ ...sealed(peer, 1), iv: 'short' }],
        [{ ...sealed(peer, 1), data: 'ü'.repeat(30) }],
        [{ ...sealed(peer, 1), to: 'everybody' }],
        Array.from({ length: 17 }, (_, index) => sealed(peer, index + 1)),
      ]) {
        const socket = await register(node);
        for (const frame of frames) socket.send(frame);
        assert.deepEqual(await socket.ended, REJECTED, JSON.stringify(frames[0]));
      }
      const patient = await register(node);
      await patient.next();
      for (let seq = 1; seq <= 40; seq += 1) {
        patient.send(sealed(peer, seq));
        assert.equal((await patient.next()).type, 'peer-unavailable');
        if (seq % 16 === 0) now += 1000;
      }
      now += 24 * 60 * 60 * 1000;
      patient.send(sealed(peer, 41));
      assert.deepEqual(await patient.ended, REJECTED);
      assert.deepEqual(await silent.ended, [1008, 'Authentication required']);

      const devices = await Promise.all(Array.from({ length: 20 }, () => register(node)));
      await Promise.all(devices.map((device) => device.next()));
      assert.deepEqual(await (await register(node)).ended, REJECTED);
    },
    { patienceMs: 1000, now: () => now },
  );
});
