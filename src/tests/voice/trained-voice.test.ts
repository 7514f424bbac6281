import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { isProcessAlive } from '../../node-runtime/common/child-process.js';
import {
  synthesizeTrainedVESKQA,
  TRAINED_VESK_VOICE_ID,
} from '../../node-runtime/voice/vesk-trained-voice.js';
import type { SessionOptions } from '../../node-runtime/voice/vesk-trained-voice-resident/session.js';
import {
  createTrainedVoice,
  VESKWarmVoiceSession,
} from '../../node-runtime/voice/vesk-trained-voice-resident.js';
import { readRecording, verifyPCM16WAV } from '../../node-runtime/voice/wav.js';
import { until } from '../support/until.js';
import { handedBack, VESK } from '../support/voices.js';
import { QUESTION, startWorkforceNode } from '../support/workforce.js';
import { NEEDS_PYTHON, standInEngine } from './stand-ins/engine.js';

const TEXT = 'Rinse the boats.';
const UNAPPROVED = 'Unapproved VESK voice worker identity or model manifest';

function openSession(t: TestContext, options: SessionOptions) {
  const session = new VESKWarmVoiceSession(options);
  t.after(() => session.close());
  return session;
}

test('both workers cut a text at blanks and seed each segment', NEEDS_PYTHON, async (t) => {
  const engine = standInEngine(t);
  const session = openSession(t, engine);
  const first = `Zoë ${'a'.repeat(176)}`;
  const text = ` ${first}\n\n the rest `;
  for (const wav of [await session.speak(text), await synthesizeTrainedVESKQA(text, engine)]) {
    assert.equal(verifyPCM16WAV(wav).audioSeconds, 2);
    const { frames } = readRecording(wav);
    assert.deepEqual([frames.readInt16LE(0), frames.readInt16LE(2)], [32_767, -16_383]);
  }
  const segments = [
    [first, 20_261_120],
    ['the rest', 20_261_121],
  ];
  assert.deepEqual(
    engine.calls().map(({ text, seed }) => [text, seed]),
    [...segments, ...segments],
  );
  await until(() => session.metrics().lastSynthesisSeconds !== null);
});

test('a failed request does not stand in the way of the next', NEEDS_PYTHON, async (t) => {
  const engine = standInEngine(t);
  const session = openSession(t, engine);
  const cases: [text: string, message: string][] = [
    ['   short   ', 'VESK signed speech text length invalid'],
    ['語'.repeat(1400), 'Trained VESK: request_too_long'],
    [`Too long: ${'a'.repeat(200)}`, 'Trained VESK: ValueError'],
    ['A sample is NAN', 'Trained VESK: ValueError'],
    ['It will CRASH', 'VESK worker stopped unexpectedly; no voice fallback'],
  ];
  for (const [text, message] of cases) {
    await Promise.all([assert.rejects(session.speak(text), { message }), session.speak(TEXT)]);
  }
  engine.put('memory', '1199');
  await assert.rejects(session.speak(TEXT), { message: 'Trained VESK: MemoryError' });
  await assert.rejects(session.speak(TEXT), { message: 'VESK model failed to load: MemoryError' });
  await assert.rejects(synthesizeTrainedVESKQA(TEXT, engine), {
    message: 'VESK voice paused to preserve KRT RAM',
  });
});

test('a model that is not the pinned one never speaks', NEEDS_PYTHON, async (t) => {
  const refusedAtBoot = 'VESK model failed to load: PermissionError';
  const cases: [settings: object, manifest: object, message: string][] = [
    [{ VESK_TRAINED_MANIFEST_SHA256: 'a'.repeat(64) }, {}, UNAPPROVED],
    [{ VESK_TRAINED_MANIFEST_SHA256: '' }, {}, UNAPPROVED],
    [{ VESK_TRAINED_MANIFEST_STATUS: '' }, { status: '' }, refusedAtBoot],
    [{ VESK_TRAINED_BLEND_SCALE: '' }, { lora_blend_scale: 0 }, refusedAtBoot],
    [{}, { lora_blend_scale: 0.5 }, refusedAtBoot],
    [{ VESK_TRAINED_MODEL_DIR: '' }, {}, 'VESK model failed to load: FileNotFoundError'],
    [{ VESK_VOICE_ENGINE_DIR: '' }, {}, 'VESK resident voice worker unavailable'],
    [{ VESK_VOICE_ENGINE_DIR: '/nowhere' }, {}, 'VESK resident voice child unavailable'],
    [
      { VESK_CUSTOM_TTS_QA_ENABLED: '' },
      {},
      'VESK trained resident speech unavailable until opted in',
    ],
  ];
  for (const [settings, manifest, message] of cases) {
    const environment = { ...standInEngine(t, manifest).environment, ...settings };
    await assert.rejects(openSession(t, { environment }).speak(TEXT), { message });
  }
  const changed = standInEngine(t);
  changed.put('model/base_model/ve.safetensors', 'other weights');
  await assert.rejects(openSession(t, changed).speak(TEXT), { message: refusedAtBoot });
  for (const engine of [changed, standInEngine(t, { production_accepted: true })]) {
    await assert.rejects(synthesizeTrainedVESKQA(TEXT, engine), {
      message: 'Trained VESK inference was unavailable; no fallback',
    });
  }
});

test('the 49th text is spoken by a new worker', NEEDS_PYTHON, async (t) => {
  const engine = standInEngine(t);
  const session = openSession(t, engine);
  await Promise.all(Array.from({ length: 49 }, () => session.speak(TEXT)));
  const workers = engine.calls().map(({ pid }) => pid);
  assert.equal(workers.lastIndexOf(workers[0] ?? 0), 47);
});

test(
  'an idle worker is stopped, but never under the request that a warm-up came with',
  NEEDS_PYTHON,
  async (t) => {
    const session = openSession(t, { ...standInEngine(t), idleTimeoutMs: 20 });
    const spoken = session.speak('Let it LINGER').then(() => session.metrics().warmed);
    await session.warmUp();
    assert.equal(
      await Promise.race([spoken, until(() => !session.metrics().warmed).then(() => false)]),
      true,
    );
    await until(() => !session.metrics().warmed);
  },
);

test(
  'a cancelled request ends its worker, and the next one waits for that',
  NEEDS_PYTHON,
  async (t) => {
    const engine = standInEngine(t);
    const session = openSession(t, engine);
    const controller = new AbortController();
    const hanging = session.speak('This will HANG', { signal: controller.signal });
    const next = session.speak(TEXT);
    const { pid } = await until(() => engine.calls()[0]);
    controller.abort();
    await assert.rejects(hanging, { status: 409 });
    await next;
    assert.equal(isProcessAlive(pid), false);
    await session.close();
    await assert.rejects(session.speak(TEXT), { message: 'VESK voice session closed' });
  },
);

test('a worker that breaks the protocol is stopped', async (t) => {
  const { folder, put, environment } = standInEngine(t);
  const identity = {
    model: TRAINED_VESK_VOICE_ID,
    manifest_sha256: environment.VESK_TRAINED_MANIFEST_SHA256,
  };
  const frame = (kind: string, body: string, length = body.length): Buffer => {
    const bytes = Buffer.from(`${kind}....${body}`);
    bytes.writeUInt32BE(length, 4);
    return bytes;
  };
  const ready = frame('VRDY', JSON.stringify({ ...identity, isProductionApproved: false }));
  const cases: [output: Buffer, message: RegExp, maxWaitMs?: number][] = [
    [frame('VWAV', '', 25_000_001), /protocol corrupt/],
    [frame('VHUH', ''), /protocol corrupt/],
    [frame('VRDY', JSON.stringify(identity)), /^Unapproved/],
    [frame('VWAV', 'no audio'), /valid RIFF/],
    [ready.subarray(0, 20), /startup timeout/, 50],
    [ready, /timeout/, 1000],
  ];
  const worker = join(folder, 'worker.mjs');
  for (const [output, message, maxWaitMs = 20_000] of cases) {
    put(
      'worker.mjs',
      `process.stdout.write(Buffer.from('${output.toString('hex')}', 'hex')); process.stdin.resume();`,
    );
    const session = openSession(t, { environment, worker, maxWaitMs });
    await assert.rejects(session.speak(TEXT), { message });
    const { warmed, warming } = session.metrics();
    assert.deepEqual([warmed, warming], [false, false]);
  }
});

test(
  'the readiness loads a cold model at most once a minute, and tells why that failed',
  NEEDS_PYTHON,
  async (t) => {
    const engine = standInEngine(t);
    const { environment } = engine;
    const session = openSession(t, engine);
    const machine = { now: 1e9, memory: 3499 };
    const options = { session, clock: () => machine.now, freeMemory: () => machine.memory };
    const { readiness } = createTrainedVoice({ ...options, environment });
    assert.match((await readiness()).reason, /^Insufficient free RAM/);

    machine.memory = 3500;
    engine.put('memory', '0');
    const failure = await until(async () => (await readiness()).lastPrewarmError);
    assert.equal(failure, 'VESK model failed to load: MemoryError');
    engine.put('memory', '3500');
    machine.now += 60_000;
    assert.equal((await readiness()).lastPrewarmError, failure);
    machine.now += 1;
    await until(async () => (await readiness()).modelWarmed);
    machine.memory = 0;
    assert.equal((await readiness()).available, true);

    const unpinned = { ...environment, VESK_TRAINED_MANIFEST_SHA256: '' };
    assert.match(
      (await createTrainedVoice({ ...options, environment: unpinned }).readiness()).reason,
      /mismatched/,
    );
  },
);

test(
  'a test node speaks the answer alone in the trained voice, and stops its worker',
  NEEDS_PYTHON,
  async (t) => {
    const engine = standInEngine(t);
    const { ai, owner, call, employ, execute, restart } = await startWorkforceNode(
      t,
      engine.environment,
    );
    const { employeeId } = await employ(VESK);
    const answer = handedBack(await execute({ employeeId, question: QUESTION }));
    const { jobId } = await call('POST', `${ai}/assistant/voice`, owner, answer);
    const status = () => call('GET', `${ai}/assistant/voice/${String(jobId)}`, owner);
    await until(async () => (await status()).state === 'ready');
    const { voice, trainedVoiceCandidate, productionApproved } = await status();
    assert.deepEqual(
      [voice, trainedVoiceCandidate, productionApproved],
      [TRAINED_VESK_VOICE_ID, true, false],
    );
    const { text, pid } = await until(() => engine.calls()[0]);
    assert.equal(text, answer.response);
    await restart(async () => assert.equal(isProcessAlive(pid), false));
  },
);
