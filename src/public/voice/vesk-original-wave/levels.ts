// Turns the sound peaks of a snapshot into the height of the wave.

import { listOf } from '../../common/fields.js';

export const COLUMNS = 80;

/** All values lie from 0 to 1. */
interface Levels {
  readonly target: number;
  readonly history: readonly number[];
}

/** A microphone's peaks are far lower than those of a recording. */
const HEARD = { floor: 0.0008, range: 0.021 };
const SPOKEN = { floor: 0.0025, range: 0.21 };

const clamped = (value: unknown): number =>
  typeof value === 'number' && value > 0 ? Math.min(1, value) : 0;

export function strength(value: unknown, isSpeaking: boolean): number {
  const { floor, range } = isSpeaking ? SPOKEN : HEARD;
  return clamped((Math.max(0, clamped(value) - floor) / range) ** 0.55);
}

export const steadyLevels = (level: number): Levels => ({
  target: clamped(level),
  history: Array.from({ length: COLUMNS }, () => clamped(level)),
});

export function levelsOf(state: string, level: unknown, history: unknown): Levels {
  if (!/SPEAK|LISTEN|RECORD|HEAR/i.test(state)) return steadyLevels(0);
  const isSpeaking = /SPEAK/i.test(state);
  const peaks = listOf(history);
  const peakAt = (column: number) =>
    peaks[Math.floor((column * (peaks.length - 1)) / (COLUMNS - 1))];
  return {
    target: strength(level, isSpeaking),
    history: Array.from({ length: COLUMNS }, (_, column) => strength(peakAt(column), isSpeaking)),
  };
}
