// The voice routes of a whole node, with the real standard voice behind them.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import type { Environment } from '../../node-runtime/common/settings.js';
import { readRecording } from '../../node-runtime/voice/wav.js';
import { refused, startTestNode } from '../support/node.js';
import { until } from '../support/until.js';
import { handedBack, VESK } from '../support/voices.js';
import { QUESTION, startWorkforceNode } from '../support/workforce.js';

const STANDARD = 'Wovent standard voice';

async function startSpeakingNode(t: TestContext, settings?: Environment) {
  t.mock.method(console, 'error', () => undefined);
  const node = await startWorkforceNode(t, settings);
  const { ai, call, owner } = node;
  const { employeeId } = await node.employ(VESK);
  const askVesk = async () => handedBack(await node.execute({ employeeId, question: QUESTION }));

  /** Queues a narration and waits for its end. */
  async function narrate(service: string, body: object) {
    const { jobId } = await call('POST', `${ai}/${service}`, owner, body);
    const job = `${ai}/${service}/${String(jobId)}`;
    const status = await until(async () => {
      const answer = await call('GET', job, owner);
      return answer.state !== 'pending' && answer.state !== 'running' ? answer : null;
    });
    return { job, status };
  }

  async function secondsOf(job: string): Promise<number> {
    const response = await node.ask('GET', `${job}/audio`, owner);
    assert.equal(response.headers.get('content-type'), 'audio/wav');
    assert.match(response.headers.get('cache-control') ?? '', /no-store/);
    const { frames, sampleRate } = readRecording(Buffer.from(await response.arrayBuffer()));
    assert.ok(frames.some((byte) => byte !== 0));
    return frames.length / 2 / sampleRate;
  }

  return { ...node, askVesk, narrate, secondsOf };
}

test('without any setting, an answer is stored once and heard twice', async (t) => {
  const { ai, call, owner, askVesk, narrate, secondsOf, records } = await startSpeakingNode(t);
  const { freeMemoryMB, organizationId, reason, ...readiness } = await call(
    'GET',
    `${ai}/assistant/voice/readiness`,
    owner,
  );
  assert.ok(freeMemoryMB && organizationId && reason);
  assert.deepEqual(readiness, {
    available: true,
    voice: STANDARD,
    approvedWakeReady: false,
    approvedVoiceEngineInstalled: false,
    requiredFreeMemoryMB: 0,
    liveAudioPlaybackVerified: false,
  });

  const answer = await askVesk();
  const saves = await Promise.all(
    [1, 2].map(() => call('POST', `${ai}/hud/receipt`, owner, { ...answer, question: QUESTION })),
  );
  assert.equal(saves.filter(({ alreadyStored }) => alreadyStored).length, 1);
  assert.deepEqual(
    (await records('ai-worklog')).map(({ id, values }) => [
      id,
      values.question,
      values.response,
      values.reviewState,
      values.executionNodeSigned,
    ]),
    [[answer.signed.receipt.taskId, QUESTION, answer.response, 'pending', true]],
  );

  for (let heard = 0; heard < 2; heard += 1) {
    const { job, status } = await narrate('assistant/voice', answer);
    assert.deepEqual([status.state, status.voice], ['ready', STANDARD]);
    assert.ok((await secondsOf(job)) > 3);
    assert.equal((await call('DELETE', job, owner)).state, 'cancelled');
  }
  const { jobs } = await call('GET', `${ai}/assistant/voice`, owner);
  assert.equal((jobs as unknown[]).length, 2);
});

test('a briefing of more than twelve lines is heard whole, also in ranges', async (t) => {
  const node = await startSpeakingNode(t);
  const { ai, ask, call, owner, admin, write, records, narrate, secondsOf } = node;
  for (const title of ['Café', 'Regatta', 'Boat day', 'Dinner']) {
    await write('event', { title, date: '2099-05-01' });
    await write('task', { title: `Plan ${title}` });
  }
  const { reportId, transcript, mode } = await call('POST', `${ai}/hud/briefing`, owner, {
    mode: '',
  });
  assert.equal(mode, 'on-demand');
  const [report] = await records('ai-report');
  assert.equal(report?.values.timeZone, Intl.DateTimeFormat().resolvedOptions().timeZone);
  assert.ok(String(transcript).split('\n').length > 12);
  const { job, status } = await narrate('reports/voice', { reportId });
  assert.deepEqual([status.state, status.voice], ['ready', STANDARD]);
  assert.ok((await secondsOf(job)) > 40);

  const whole = Buffer.from(await (await ask('GET', `${job}/audio`, owner)).arrayBuffer());
  const { length } = whole;
  const ranges: [string, number, string, Buffer][] = [
    ['bytes=0-', 206, `0-${length - 1}`, whole],
    ['bytes=8-11', 206, '8-11', Buffer.from('WAVE')],
    [`bytes=${length - 2}-99999999999`, 206, `${length - 2}-${length - 1}`, whole.subarray(-2)],
    ...['bytes=10-5', `bytes=${length}-`, 'bytes=-500', 'bytes=0-1,4-5', 'items=0-1'].map(
      (range): [string, number, string, Buffer] => [range, 416, '*', Buffer.alloc(0)],
    ),
  ];
  for (const [range, code, served, bytes] of ranges) {
    const response = await ask('GET', `${job}/audio`, owner, undefined, { range });
    assert.deepEqual(
      [response.status, response.headers.get('content-range')],
      [code, `bytes ${served}/${length}`],
    );
    assert.ok(bytes.equals(Buffer.from(await response.arrayBuffer())), range);
  }
  assert.deepEqual(await refused(await ask('GET', `${job}/audio`, admin)), [
    404,
    'Narration job not found',
  ]);
  assert.deepEqual(await refused(await ask('DELETE', job, owner)), [
    405,
    'Unsupported VESK report voice method',
  ]);
});

test("the manager's status is heard under the standard voice's name", async (t) => {
  const { narrate, secondsOf } = await startSpeakingNode(t);
  const { job, status } = await narrate('telk/manager/voice', {});
  assert.deepEqual([status.state, status.voice], ['ready', STANDARD]);
  assert.ok((await secondsOf(job)) > 15);
});

test('a voice that is set and fails is not replaced by the standard one', async (t) => {
  const node = await startSpeakingNode(t, { VESK_VOICE_ENGINE_DIR: randomUUID() });
  const readiness = await node.call('GET', `${node.ai}/assistant/voice/readiness`, node.owner);
  assert.deepEqual(
    [readiness.available, readiness.reason],
    [false, 'Original Chatterbox VESK runtime is missing'],
  );
  const { status } = await node.narrate('assistant/voice', await node.askVesk());
  assert.deepEqual(
    [status.state, status.message, status.voice],
    [
      'failed',
      'Approved VESK speech engine could not complete the recording',
      'Approved original VESK Chatterbox Nano',
    ],
  );
});

test('no voice route serves a forwarded request or a page of another origin', async (t) => {
  t.mock.method(console, 'error', () => undefined);
  const { listRoutes, ask, foundOrganization } = await startTestNode(t);
  const { id, owner } = await foundOrganization();
  const rows = (await listRoutes()).filter(({ path }) => /\/(?:voice|hud)\b/.test(path));
  assert.ok(rows.length > 0);
  for (const { path, methods } of rows) {
    const address = path.replace('{organizationId}', id).replace('{jobId}', randomUUID());
    for (const method of methods) {
      const body = method === 'POST' ? '{}' : undefined;
      const answerTo = async (headers: Record<string, string>) =>
        (await refused(await ask(method, address, owner, body, headers))).join(' ');
      assert.match(
        await answerTo({ 'x-forwarded-for': '203.0.113.9' }),
        /^403 .*owner-local/,
        path,
      );
      assert.match(await answerTo({ origin: 'https://example.org' }), /^403 .*Cross-origin/, path);
    }
  }
});

test('a test node does not start with another model than the pinned one', async (t) => {
  await assert.rejects(
    startTestNode(t, { VESK_CUSTOM_TTS_QA_ENABLED: '1', VESK_CUSTOM_TTS_MODEL: 'another' }),
    { message: 'VESK configured voice does not match the pinned trained model' },
  );
});
