import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { mkdir, readdir, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createChannels } from '../../desktop/channels.js';
import { installVESKDesktopASR } from '../../desktop/vesk-desktop-asr.js';
import { createVESKMicrophoneLease, leaseDirectory } from '../../desktop/vesk-microphone-lease.js';
import {
  manifestFile,
  packagesFolder,
  recognizerCommand,
} from '../../desktop/vesk-recognizer/installation.js';
import { startChild } from '../../node-runtime/common/child-process.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { createFile, removeFile, removeFolder } from '../../node-runtime/common/files.js';
import type { RecognizerEvent } from '../../public/common/desktop-bridge.js';
import { messageOf } from '../../public/common/text.js';
import {
  fakeWindow,
  HUD_PAGE,
  installScriptedRecognizer,
  scratchFolder,
} from '../support/desktop.js';
import { until } from '../support/until.js';

const IN_USE = 'Another Wovent VESK voice HUD is already using the microphone';
const STARTED = { started: true, backend: 'vosk_cpu_offline' };

async function openMachine(t: TestContext) {
  const stops: (() => Promise<unknown>)[] = [];
  const folder = await scratchFolder(t, () => Promise.all(stops.map((stop) => stop())));
  const [asrRoot, temporary] = [join(folder, 'listening'), join(folder, 'tmp')];
  await mkdir(temporary);

  /** With `code`, that runs in place of the recognizer. */
  async function openProgram(code?: string) {
    const script = join(folder, `script-${stops.length}.cjs`);
    if (code) await writeFile(script, code);
    const [channels, own] = [createChannels(), fakeWindow()];
    const levels: unknown[] = [];
    const player = { isHeard: false };
    const { stop } = installVESKDesktopASR({
      channels,
      getWindow: () => own.window,
      asrRoot,
      temporary,
      telemetry: {
        addCapturePeak: (peak) => void levels.push(peak),
        microphoneOpened: () => void (player.isHeard = false),
        mayHearPlayer: () => player.isHeard,
      },
      ...(code && { script }),
    });
    stops.push(stop);
    const events = own.pushes as RecognizerEvent[];
    return {
      channels,
      own,
      levels,
      player,
      events,
      ask: (name: 'start' | 'stop') => channels.answer(`vesk-hud:asr-${name}`, own.at(HUD_PAGE)),
      heard: (name: string) => until(() => events.find(({ event }) => event === name)),
    };
  }
  const leftOver = () => readdir(temporary);
  return {
    asrRoot,
    temporary,
    leftOver,
    openProgram,
    ...(await installScriptedRecognizer(asrRoot)),
  };
}

test('one program listens at a time, with one child, and a stop leaves nothing behind', async (t) => {
  const { openProgram, say, listeners, leftOver } = await openMachine(t);
  const [shell, companion] = [await openProgram(), await openProgram()];
  assert.deepEqual(await Promise.all([shell.ask('start'), shell.ask('start')]), [STARTED, STARTED]);
  assert.deepEqual(await companion.ask('start'), { started: false, reason: IN_USE });
  await companion.ask('stop');
  assert.deepEqual(await companion.ask('start'), { started: false, reason: IN_USE });

  await say('x'.repeat(2500));
  assert.deepEqual(await shell.heard('speech'), {
    event: 'speech',
    text: 'x'.repeat(1800),
    confidence: 0.75,
    error_type: '',
  });
  assert.equal(shell.levels[0], 0.25);
  assert.equal((await listeners()).length, 1);
  assert.deepEqual(await shell.ask('stop'), { stopped: true });
  assert.deepEqual(
    shell.events.map(({ event }) => event),
    ['ready', 'speech', 'stopped'],
  );
  assert.deepEqual([await listeners(), await leftOver()], [[], []]);

  assert.deepEqual(await Promise.all([companion.ask('start'), companion.ask('stop')]), [
    STARTED,
    { stopped: true },
  ]);
  assert.deepEqual([await listeners(), await leftOver()], [[], []]);
});

test('what a page plays is no request to VESK, but what follows its greeting is', async (t) => {
  const { openProgram, asrRoot, say } = await openMachine(t);
  const { ask, events, heard, levels, player } = await openProgram();
  player.isHeard = true;
  await ask('start');
  await heard('ready');
  assert.equal(player.isHeard, false);
  player.isHeard = true;
  await say('vesk start monitoring');
  await until(() => !existsSync(join(packagesFolder(asrRoot), 'speech')));
  const { length } = levels;
  await until(() => levels.length > length + 1);
  player.isHeard = false;
  await say('vesk');
  await heard('speech');
  assert.deepEqual(
    events.map(({ text }) => text),
    ['', 'vesk'],
  );
});

test('a recognizer that fails is reported and frees the microphone, and one that ignores a stop is killed', async (t) => {
  const { openProgram, leftOver } = await openMachine(t);
  const stay = 'setInterval(() => {}, 1000)';
  for (const [code, errorType] of [
    [`process.stdout.write('x'.repeat(30000)); ${stay}`, 'listener_output_limit'],
    [`console.log('noise\\n{"event":"other"}'); process.exitCode = 2`, 'recognizer_unavailable'],
    ["process.kill(process.pid, 'SIGKILL')", 'recognizer_unavailable'],
  ]) {
    const program = await openProgram(code);
    await program.ask('start');
    await until(async () => (await leftOver()).length === 0);
    assert.deepEqual(
      program.events.map(({ error_type }) => error_type),
      [errorType],
    );
  }
  const deaf = await openProgram(`console.log('{"event":"ready"}'); ${stay}`);
  await deaf.ask('start');
  await deaf.heard('ready');
  await deaf.ask('stop');
  assert.deepEqual([deaf.events.length, await leftOver()], [1, []]);
});

test('a recognizer whose sound server dies reports it, and ends', async (t) => {
  const { openProgram, endSoundServer, leftOver, listeners } = await openMachine(t);
  const { ask, events, heard } = await openProgram();
  await ask('start');
  await heard('ready');
  // A page that was loaded anew asks again, and must hear that the recognizer is ready.
  await ask('start');
  assert.deepEqual(
    events.map(({ event }) => event),
    ['ready', 'ready'],
  );
  await endSoundServer();
  await heard('error');
  assert.equal(events.at(2)?.error_type, 'microphone_unavailable');
  await until(async () => (await leftOver()).length === 0);
  assert.deepEqual(await listeners(), []);

  // A microphone that delivers nothing was never ready.
  const next = await openProgram();
  await next.ask('start');
  await next.heard('error');
  assert.equal(next.events[0]?.error_type, 'microphone_unavailable');
});

test('nobody listens before the setup is complete, or for another window', async (t) => {
  const { openProgram, asrRoot } = await openMachine(t);
  const { ask, channels, own } = await openProgram();
  await removeFile(manifestFile(asrRoot));
  const { reason } = (await ask('start')) as { readonly reason: string };
  assert.match(
    reason,
    /^Approved VESK offline recognizer unavailable.* npm run setup -- listening$/,
  );
  for (const sender of [
    fakeWindow().at(HUD_PAGE),
    own.at(HUD_PAGE, false),
    own.at('http://127.0.0.1:9000/'),
  ]) {
    for (const name of ['start', 'stop']) {
      await assert.rejects(channels.answer(`vesk-hud:asr-${name}`, sender), /control denied/);
    }
  }
});

test('the recognizer ends when its input closes', async (t) => {
  const { asrRoot, temporary, listeners } = await openMachine(t);
  const child = startChild(
    recognizerCommand({ root: asrRoot, stopFile: join(temporary, 'stop'), environment: {} }),
  );
  t.after(() => child.kill());
  await until(async () => (await listeners()).length > 0);
  child.stdin.end();
  assert.deepEqual(await once(child, 'exit', { signal: AbortSignal.timeout(20_000) }), [0, null]);
});

test('a lease is taken over only from a holder that is surely dead, and by one taker', async (t) => {
  const directory = leaseDirectory(await scratchFolder(t));
  assert.equal(directory.endsWith(`-${process.getuid?.()}`), process.platform === 'linux');
  const leaseOf = (pid: number) =>
    createVESKMicrophoneLease({ directory, pid, alive: (one) => one !== 666 });
  async function leave(owner: object | string): Promise<void> {
    await removeFolder(directory);
    await createFile(
      join(directory, 'owner.json'),
      typeof owner === 'string' ? owner : JSON.stringify(owner),
    );
  }

  for (const [owner, pid] of [
    [{ pid: 7, createdAt: 0 }, 1],
    // Too young, for as long as possible.
    [{ pid: 666, createdAt: Date.now() + 900 }, 1],
    [{ pid: 666, createdAt: 0 }, 666],
    ['{', 1],
  ] as const) {
    await leave(owner);
    await assert.rejects(leaseOf(pid).acquire(), { message: IN_USE });
  }
  await leave({ pid: 666 });
  const outcomes = await Promise.all(
    [1, 2, 3, 4, 5, 6].map((pid) =>
      leaseOf(pid)
        .acquire()
        .then(() => 'held', messageOf),
    ),
  );
  assert.deepEqual(
    outcomes.filter((outcome) => outcome !== IN_USE),
    ['held'],
  );

  // Made while the clock was an hour ahead.
  await leave({ pid: 666, createdAt: Date.now() + 3_600_000 });
  await leaseOf(1).acquire();

  // A faster program takes over while this one is still looking at the dead holder.
  await leave({ pid: 666 });
  function alive(pid: number): boolean {
    writeFileSync(join(directory, 'owner.json'), JSON.stringify({ pid: 7, createdAt: Date.now() }));
    return pid !== 666;
  }
  await assert.rejects(createVESKMicrophoneLease({ directory, alive }).acquire(), {
    message: IN_USE,
  });

  // Whoever began to take over was killed. Only one may go on in its place.
  await leave({ pid: 666 });
  const marker = join(directory, `cleared-${sha256Hex('{"pid":666}')}`);
  await createFile(marker, '');
  await assert.rejects(leaseOf(1).acquire(), { message: IN_USE });
  await utimes(marker, 1, 1);
  await createFile(`${marker}-2`, '');
  await assert.rejects(leaseOf(1).acquire(), { message: IN_USE });
  await removeFile(`${marker}-2`);
  const rivals = await Promise.allSettled([1, 2, 3].map((pid) => leaseOf(pid).acquire()));
  assert.equal(rivals.filter(({ status }) => status === 'fulfilled').length, 1);

  // Since the machine's start the holder's id may be any program's, also this one's.
  const createdAt = Date.now() - 60_000;
  for (const [machineStart, isFree] of [
    [createdAt - 1, false],
    [createdAt + 1, true],
  ] as const) {
    for (const pid of [1, 7]) {
      await leave({ pid: 7, createdAt });
      const lease = createVESKMicrophoneLease({
        directory,
        pid,
        alive: () => true,
        machineStart: () => machineStart,
      });
      assert.equal(
        await lease.acquire().then(
          () => true,
          () => false,
        ),
        isFree,
      );
    }
  }

  await removeFolder(directory);
  const lease = leaseOf(1);
  await lease.acquire();
  assert.deepEqual(await lease.acquire(), { acquired: true, alreadyOwned: true });
  await leave({ pid: 1, token: 'of a later hold' });
  assert.deepEqual(
    [await lease.release(), await lease.release(), existsSync(directory)],
    [true, false, true],
  );
});
