// Speaks with the owner's engine, through its guarded wrapper and under the host's synthesis lock.
// The engine's processes stay in this worker's process group, so they are killed with it.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { sha256Hex } from '../../common/digests.js';
import { makeFolder, readJsonFile, removeFile } from '../../common/files.js';
import { freeMemoryMB, REQUIRED_FREE_MEMORY_MB } from '../voice.js';
import { isEngineInstalled, type VoiceEngine, voiceEngine, workerScript } from '../voice-engine.js';
import { type Recording, readRecording } from '../wav.js';

const SEGMENT_TIMEOUT_MS = 300_000;

export class LowMemoryError extends Error {}

/**
 * Node cannot lock a file's byte, so the engine's interpreter does. It lets go when its input
 * closes, which also happens when this worker is killed. Completes with the release.
 */
async function takeSynthesisLock({ interpreter }: VoiceEngine): Promise<() => Promise<unknown>> {
  const holder = spawn(interpreter, ['-B', workerScript('hold-synthesis-lock.py')], {
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  const ended = once(holder, 'close');
  const isHeld = await Promise.race([
    once(holder.stdout, 'data').then(() => true),
    ended.then(() => false),
  ]);
  if (!isHeld) throw new Error('Another speech synthesis is running');
  return () => {
    holder.stdin.destroy();
    return ended;
  };
}

/** Where the engine leaves the recording of a segment, and its receipt. */
function filesOf({ samples }: VoiceEngine, segment: string, index: number, processId: number) {
  const digest = sha256Hex(`${segment}${processId}${index}`).slice(0, 18);
  const path = join(samples, `wovent-private-${digest}`);
  return [`${path}.wav`, `${path}.json`] as const;
}

/** Removes the recordings that a worker left behind when it was killed. */
export const removeSpokenFiles = (
  engine: VoiceEngine,
  segments: readonly string[],
  processId: number,
): Promise<unknown> =>
  Promise.all(
    segments
      .flatMap((segment, index) => filesOf(engine, segment, index, processId))
      .map(removeFile),
  );

async function speak(
  engine: VoiceEngine,
  segment: string,
  index: number,
  signal: AbortSignal,
): Promise<Recording> {
  if (freeMemoryMB() < REQUIRED_FREE_MEMORY_MB) throw new LowMemoryError('Too little free memory');
  const files = filesOf(engine, segment, index, process.pid);
  const [audioFile, receiptFile] = files;
  if (files.some((file) => existsSync(file))) throw new Error('The temporary name is taken');
  try {
    const args = [engine.wrapper, '--text', segment, '--output', audioFile];
    const wrapper = spawn(engine.interpreter, args, {
      stdio: 'ignore',
      windowsHide: true,
      timeout: SEGMENT_TIMEOUT_MS,
      killSignal: 'SIGKILL',
      signal,
    });
    await once(wrapper, 'exit');
    if (wrapper.exitCode !== 0) throw new Error('The speech engine failed');
    const wav = await readFile(audioFile);
    if (fieldsOf(await readJsonFile(receiptFile)).output_sha256 !== sha256Hex(wav)) {
      throw new Error('The recording does not match its receipt');
    }
    return readRecording(wav);
  } finally {
    await Promise.all(files.map(removeFile));
  }
}

export async function speakApproved(
  segments: readonly string[],
  signal: AbortSignal,
): Promise<Recording[]> {
  const engine = voiceEngine();
  if (!isEngineInstalled(engine)) throw new Error('The speech engine is not installed');
  const release = await takeSynthesisLock(engine);
  try {
    await makeFolder(engine.samples);
    const recordings: Recording[] = [];
    for (const [index, segment] of segments.entries()) {
      recordings.push(await speak(engine, segment, index, signal));
    }
    return recordings;
  } finally {
    await release();
  }
}
