import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import {
  attachMeetingSignaling,
  type MeetingSignalingOptions,
} from '../../node-runtime/messenger/meeting-signaling.js';
import { openLiveSocket } from '../support/live-socket.js';
import { madeUpOrganization } from '../support/team.js';
import { until } from '../support/until.js';

const FULL = 'Meeting full or user already joined on another device';

async function openMeetings(t: TestContext, options: Partial<MeetingSignalingOptions> = {}) {
  const organization = madeUpOrganization();
  const { organizationId } = organization;
  const check = { asked: 0, held: Promise.resolve() };
  const server = createServer();
  const channel = attachMeetingSignaling(server, {
    async authorize(request) {
      check.asked += 1;
      await check.held;
      return organization.authorize(request);
    },
    ...options,
  });
  let connections = 0;
  server.on('connection', (socket) => {
    connections += 1;
    socket.on('close', () => {
      connections -= 1;
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(async () => {
    // A mocked timer that is cleared during the next test would take one of that test's with it.
    await channel.close();
    server.close();
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const room = randomUUID();
  const connect = (headers = {}, client = {}) =>
    openLiveSocket(address, '/api/meetings/signal', headers, client);
  const joinFrame = (userId: string, roomId = room) => ({
    type: 'join',
    organizationId,
    roomId,
    token: userId.padEnd(43, '_'),
  });
  async function enter(userId = organization.join(), roomId = room) {
    const socket = await connect();
    socket.send(joinFrame(userId, roomId));
    return { ...socket, userId, answer: await socket.next() };
  }
  return { ...organization, check, connections: () => connections, connect, joinFrame, enter };
}

test('signals pass between the participants of one room, in their order', async (t) => {
  const { enter } = await openMeetings(t, { maxPeers: 3 });
  const [ada, ben, cem] = [await enter(), await enter(), await enter()];
  const elsewhere = await enter(undefined, randomUUID());
  assert.deepEqual(cem.answer.participants, [ada.userId, ben.userId]);
  assert.deepEqual(await ben.next(), { type: 'peer-joined', userId: cem.userId });
  assert.equal((await enter()).answer.error, FULL);

  const to = ben.userId;
  const offer = { type: 'offer', sdp: 'v=0' };
  const cases: [frame: unknown, error: string][] = [
    ['{', 'Meeting signal denied'],
    [{ type: 'offer', to: cem.userId, data: offer }, 'Invalid scoped WebRTC signal'],
    [{ type: 'offer', to, data: offer, from: ada.userId }, 'Invalid scoped WebRTC signal'],
    [{ type: 'offer', to: elsewhere.userId, data: offer }, 'Peer not in this meeting'],
    [{ type: 'answer', to, data: offer }, 'Invalid SDP offer/answer'],
    [{ type: 'candidate', to, data: { candidate: 'c'.repeat(3001) } }, 'Invalid ICE candidate'],
  ];
  for (const [frame, error] of cases) {
    cem.send(frame);
    assert.deepEqual(await cem.next(), { type: 'error', error });
  }
  cem.send({ type: 'offer', to, data: offer });
  cem.send({ type: 'candidate', to, data: null });
  assert.deepEqual(await ben.next(), { type: 'offer', from: cem.userId, data: offer });
  assert.deepEqual(await ben.next(), { type: 'candidate', from: cem.userId, data: null });
  cem.close();
  assert.deepEqual(await ben.next(), { type: 'peer-left', userId: cem.userId });
  assert.equal((await enter(ada.userId)).answer.error, FULL);
});

test('no seat is left behind by a close during the join, or by two joins at once', async (t) => {
  const { join, check, connections, connect, joinFrame, enter } = await openMeetings(t);
  const ada = join();
  let release = (): void => {};
  check.held = new Promise((resolve) => {
    release = resolve;
  });
  const hasty = await connect();
  hasty.send(joinFrame(ada));
  await until(() => check.asked === 1);
  hasty.close();
  await until(() => connections() === 0);

  const twice = await connect();
  const otherRoom = randomUUID();
  twice.send(joinFrame(ada));
  twice.send(joinFrame(ada, otherRoom));
  await until(() => check.asked >= 2);
  release();
  assert.equal((await twice.next()).type, 'joined');
  assert.equal((await twice.next()).error, 'Invalid scoped WebRTC signal');
  assert.deepEqual((await enter(ada, otherRoom)).answer.participants, []);
});

test('strangers stay out, and a removed member loses their signals and then their seat', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { members, connect, joinFrame, enter } = await openMeetings(t);
  await assert.rejects(connect({ origin: 'https://elsewhere.example' }));
  await assert.rejects(connect({ 'x-forwarded-for': '203.0.113.9' }));
  const stranger = await enter(randomUUID());
  assert.equal(stranger.answer.error, 'Organization access denied');
  const [ada, ben] = [await enter(), await enter()];
  stranger.send({ ...joinFrame(ada.userId), organizationId: randomUUID() });
  assert.equal((await stranger.next()).error, 'Member access denied');
  stranger.send({ type: 'candidate', to: ben.userId, data: null });
  assert.equal((await stranger.next()).error, 'Invalid meeting join');

  members.delete(ada.userId);
  await ada.next();
  ada.send({ type: 'candidate', to: ben.userId, data: null });
  assert.equal((await ada.next()).error, 'Organization access denied');
  t.mock.timers.tick(20_000);
  assert.deepEqual(await ada.ended, [1008, 'Meeting access expired']);
  assert.deepEqual(await ben.next(), { type: 'peer-left', userId: ada.userId });
});

test('a device that lost its network gives its seat up, and one that only listens keeps it', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { join, connect, joinFrame, enter } = await openMeetings(t);
  const listener = await enter();
  const ada = join();
  const lost = await connect({}, { autoPong: false });
  lost.send(joinFrame(ada));
  await lost.next();
  assert.equal((await enter(ada)).answer.error, FULL);
  assert.equal((await listener.next()).type, 'peer-joined');
  t.mock.timers.tick(30_000);
  // By the time of this answer, the listener's reply to the node's ping has arrived as well.
  listener.send('');
  assert.equal((await listener.next()).type, 'error');
  t.mock.timers.tick(30_000);
  assert.equal((await listener.next()).type, 'peer-left');
  assert.equal((await enter(ada)).answer.type, 'joined');
});

test('whoever joins again from another network gets the seat of the dead connection', async (t) => {
  const { join, connect, joinFrame, enter } = await openMeetings(t, { answerMs: 100 });
  const [ada, ben] = [join(), await enter()];
  const lost = await connect({}, { autoPong: false });
  lost.send(joinFrame(ada));
  await lost.next();
  assert.equal((await enter(ada)).answer.error, FULL);
  assert.equal((await enter(ben.userId)).answer.error, FULL);
  assert.equal((await ben.next()).type, 'peer-joined');
  assert.equal((await ben.next()).type, 'peer-left');
  assert.equal((await enter(ada)).answer.type, 'joined');
  assert.equal((await enter(ben.userId)).answer.error, FULL, 'a live connection keeps its seat');
});

test('a connection is ended when it never joins or sends too fast', async (t) => {
  const impatient = await openMeetings(t, { joinMs: 1 });
  assert.deepEqual(await (await impatient.connect()).ended, [1008, 'Meeting enrollment timeout']);

  let now = 0;
  const socket = await (await openMeetings(t, { now: () => now })).connect();
  for (now of [0, 3001]) {
    for (let frame = 0; frame < 45; frame += 1) socket.send({});
    for (let frame = 0; frame < 45; frame += 1) await socket.next();
  }
  socket.send({});
  assert.deepEqual(await socket.ended, [1008, 'Meeting signal rate exceeded']);
});

test('what goes wrong inside the node is not told to the page', async (t) => {
  t.mock.method(console, 'error', () => undefined);
  const { enter } = await openMeetings(t, {
    authorize: () => Promise.reject(new Error('EACCES /srv/accounts')),
  });
  assert.equal((await enter()).answer.error, 'Meeting signal denied');
});
