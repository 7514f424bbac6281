// The levels behind the live wave. They are handed in by whoever has the sound anyway, the recognizer
// and the pages' player, so the wave itself opens no device.

import { readFile, stat } from 'node:fs/promises';
import { hasErrorCode } from '../node-runtime/common/files.js';
import { is } from '../public/common/shapes.js';
import { cutText, messageOf, textOf } from '../public/common/text.js';

export const PEAKS_SCHEMA = 'vesk.audio.peaks.v1';
export const HISTORY_LENGTH = 160;
/** The owner's voice program writes its health file more often than this while it runs. */
export const OWNER_FRESH_S = 8;
/** Peaks come about twelve times a second. */
const PEAK_FRESH_MS = 600;
const HEALTH_INTERVAL_MS = 700;
/** In a pause, the peaks of a voice are lower than this. */
const AUDIBLE = 0.01;
/** The recognizer gives an utterance about a second after its last word. */
const LATEST_UTTERANCE_MS = 2000;

const rounded = (value: number, decimals: number): number => Number(value.toFixed(decimals));

function createSide(now: () => number) {
  let peak = 0;
  let history: readonly number[] = [];
  let heardAt = -Infinity;
  const isFresh = (): boolean => now() - heardAt < PEAK_FRESH_MS;
  return {
    add(value: unknown): void {
      if (!is.number()(value)) return;
      peak = rounded(value, 6);
      history = [...(isFresh() ? history.slice(1 - HISTORY_LENGTH) : []), rounded(value, 5)];
      heardAt = now();
    },
    read: () =>
      isFresh() ? { peak, history, online: true } : { peak: 0, history: [], online: false },
  };
}

/** Answers from memory and reads the file meanwhile, so nobody ever waits for it. */
function followOwner(healthFile: string, now: () => number) {
  let health: { readonly modifiedMs: number; readonly fields: unknown } | null = null;
  let nextRead = -Infinity;
  let issue = '';

  async function refresh(): Promise<void> {
    nextRead = Infinity;
    issue = '';
    try {
      const { mtimeMs } = await stat(healthFile);
      const fields: unknown = JSON.parse(await readFile(healthFile, 'utf8'));
      health = { modifiedMs: Math.floor(mtimeMs), fields };
    } catch (error) {
      health = null;
      if (!hasErrorCode(error, 'ENOENT')) issue = cutText(messageOf(error), 120);
    }
    nextRead = now() + HEALTH_INTERVAL_MS;
  }

  function read() {
    if (now() > nextRead) void refresh();
    if (!health || !is.fields(health.fields)) return null;
    const age = (Date.now() - health.modifiedMs) / 1000;
    if (age < 0 || age >= OWNER_FRESH_S) return null;
    const { state, microphone_enabled, listener_process_alive } = health.fields;
    return {
      state: cutText(textOf(state), 32) || 'IDLE',
      microphone_enabled: microphone_enabled === true,
      listener_process_alive: listener_process_alive === true,
      age_s: rounded(age, 2),
    };
  }

  return { read, issue: () => issue };
}

/** `now` is a monotonic clock in milliseconds. */
export function createWaveTelemetry(healthFile: string, now = () => performance.now()) {
  const [capture, output] = [createSide(now), createSide(now)];
  const owner = followOwner(healthFile, now);
  let spokeAt = -Infinity;
  return {
    addCapturePeak: capture.add,
    addOutputPeak(peak: unknown): void {
      output.add(peak);
      if (Number(peak) > AUDIBLE) spokeAt = now();
    },
    /** A microphone that has only just opened has heard nothing of what was played before. */
    microphoneOpened(): void {
      spokeAt = -Infinity;
    },
    /** Whether an utterance that comes now may be what a page has played. */
    mayHearPlayer: (): boolean => now() - spokeAt < LATEST_UTTERANCE_MS,
    hasPeaks: (): boolean => capture.read().online || output.read().online,
    /** Why the health file could not be read; a missing one is no fault. */
    issue: owner.issue,
    record: () => ({
      schema: PEAKS_SCHEMA,
      monotonic_ms: Math.round(now()),
      owner: owner.read(),
      capture: capture.read(),
      output: output.read(),
      receivedAt: Date.now(),
    }),
  };
}

export type WaveTelemetry = ReturnType<typeof createWaveTelemetry>;
export type MeterRecord = ReturnType<WaveTelemetry['record']>;
