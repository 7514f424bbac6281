import assert from 'node:assert/strict';
import { utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { createChannels } from '../../desktop/channels.js';
import { installVESKLiveWave } from '../../desktop/vesk-live-wave.js';
import { createWaveTelemetry } from '../../desktop/vesk-wave-telemetry.js';
import { createWakeAudio } from '../../desktop/wake-audio.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import type { WaveSnapshot } from '../../public/common/desktop-bridge.js';
import { fakeWindow, HUD_PAGE, ROOT_PAGE, scratchFolder } from '../support/desktop.js';
import { until } from '../support/until.js';

async function openWave(t: TestContext) {
  const healthFile = join(await scratchFolder(t), 'health.json');
  const clock = { now: 0 };
  const telemetry = createWaveTelemetry(healthFile, () => clock.now);
  const [channels, main, hud] = [createChannels(), fakeWindow(), fakeWindow()];
  installVESKLiveWave({
    channels,
    telemetry,
    getMainWindow: () => main.window,
    getHudWindow: () => hud.window,
  });
  const snapshot = async (request?: unknown, sender = hud.at(HUD_PAGE)) =>
    (await channels.answer('vesk-wave:snapshot', sender, request)) as WaveSnapshot;
  return { healthFile, clock, telemetry, channels, main, hud, snapshot };
}

test("the organization's wave follows the voice that its state names, while that is heard", async (t) => {
  const { clock, telemetry, channels, hud, snapshot } = await openWave(t);
  for (let count = 0; count < 200; count += 1) telemetry.addCapturePeak(count / 1000);
  for (const peak of [-1, 'loud', 1.7])
    await channels.answer('vesk-wave:output-peak', hud.at(HUD_PAGE), peak);
  const seen = async (asked: string) => {
    const { state, level, history, meter_online, microphone_enabled } = await snapshot({
      view: 'organization',
      state: asked,
    });
    return [state, level, history.length, history[0], meter_online, microphone_enabled];
  };
  assert.deepEqual(await seen('LISTENING'), ['LISTENING', 0.199, 160, 0.04, true, true]);
  assert.deepEqual(await seen('SPEAKING'), ['SPEAKING', 1, 2, 0, true, true]);
  assert.deepEqual(await seen('MUTED'), ['MUTED', 0, 0, undefined, true, false]);
  assert.deepEqual(await seen('SHOUTING'), ['IDLE', 0, 0, undefined, true, false]);
  clock.now += 1000;
  telemetry.addCapturePeak(0.5);
  assert.deepEqual(await seen('SPEAKING'), ['SPEAKING', 0, 0, undefined, false, true]);
  assert.deepEqual(await seen('RECORDING'), ['RECORDING', 0.5, 1, 0.5, true, true]);
});

test('VESK’s own voice may be heard until a moment after its last word', async (t) => {
  const { clock, telemetry, channels, main } = await openWave(t);
  const heardAfter = async (ms: number, peak: number) => {
    clock.now += ms;
    await channels.answer('vesk-wave:output-peak', main.at(ROOT_PAGE), peak);
    return telemetry.mayHearPlayer();
  };
  assert.equal(telemetry.mayHearPlayer(), false);
  assert.equal(await heardAfter(0, 0.4), true);
  assert.equal(await heardAfter(1500, 0), true);
  // A recording that a media key has paused goes on reporting silence.
  assert.equal(await heardAfter(1500, 0), false);
  // The microphone is closed during the greeting, and the request may follow at once.
  assert.equal(await heardAfter(0, 0.4), true);
  telemetry.microphoneOpened();
  assert.equal(telemetry.mayHearPlayer(), false);
});

test("the owner's wave follows a fresh health file and no other", async (t) => {
  const { healthFile, clock, telemetry, snapshot } = await openWave(t);
  const absent = ['UNAVAILABLE', 0, true];
  const listening = { state: 'listening', microphone_enabled: true };
  for (const [health, ageS, expected] of [
    [listening, 0, ['LISTENING', 0.5, false]],
    [listening, 9, absent],
    [{ ...listening, microphone_enabled: 1 }, 0, ['LISTENING', 0, false]],
    [listening, -60, absent],
    [{}, 0, ['IDLE', 0, false]],
    [[listening], 0, absent],
  ] as const) {
    await writeFile(healthFile, JSON.stringify(health));
    await utimes(healthFile, new Date(), new Date(Date.now() - ageS * 1000));
    await until(async () => {
      clock.now += 1000;
      telemetry.addCapturePeak(0.5);
      const { state, level, stale } = await snapshot({ view: 'owner', state: 'SPEAKING' });
      return isDeepStrictEqual([state, level, stale], expected);
    }, 7000);
  }
});

test('the wave is for the three host pages, and takes nothing but view and state', async (t) => {
  const { channels, main, snapshot } = await openWave(t);
  assert.equal(
    (await snapshot(undefined, main.at(`${ROOT_PAGE}index.html?x`))).source,
    'wovent-desktop-levels',
  );
  for (const request of [{ view: 'owner', more: 1 }, null, []]) {
    await assert.rejects(snapshot(request), /Invalid wave request/);
  }
  for (const sender of [
    main.at(`${ROOT_PAGE}vesk-original-wave.html`),
    main.at('http://127.0.0.1:4173/'),
    main.at(ROOT_PAGE, false),
    fakeWindow().at(ROOT_PAGE),
  ]) {
    await assert.rejects(snapshot({}, sender), /window-restricted/);
    await assert.rejects(channels.answer('vesk-wave:output-peak', sender, 1), /window-restricted/);
  }
});

test("the standard greeting is spoken once, never given out damaged, and never an owner's", async (t) => {
  const userData = await scratchFolder(t);
  const wav = Buffer.from('RIFF....WAVE'.padEnd(200));
  const spoken: string[] = [];
  const speak = async (text: string) => {
    spoken.push(text);
    return wav;
  };
  const greeting = createWakeAudio({ userData, environment: {}, speak });
  assert.deepEqual(await Promise.all([greeting(), greeting()]), [wav, wav]);
  assert.deepEqual(spoken, ['VESK is ready to help.']);
  const kept = join(
    userData,
    'standard_phrase_cache_v1',
    `${sha256Hex('VESK is ready to help.')}.wav`,
  );
  await writeFile(kept, 'RIFF....WAVE'.padEnd(200, 'x'));
  assert.deepEqual(await greeting(), wav);

  const environment = { VESK_VOICE_ENGINE_DIR: join(userData, 'engine') };
  await assert.rejects(createWakeAudio({ userData, environment, speak })(), { code: 'ENOENT' });
  assert.equal(spoken.length, 2);
});
