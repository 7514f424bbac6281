// Recognizes, reads, checks and writes WAV files.

import { refusal } from '../common/refusal.js';
import { MOST_AUDIO_BYTES } from './voice.js';

const HEADER_BYTES = 44;
const FORMAT_BYTES = 16;
const PCM = 1;
const FLOAT = 3;
const TRAINED_RATE = 24_000;

/** One channel of 16-bit little-endian samples. */
export interface Recording {
  readonly sampleRate: number;
  readonly frames: Buffer;
}

export const isWav = (bytes: unknown): bytes is Buffer =>
  Buffer.isBuffer(bytes) &&
  bytes.length >= HEADER_BYTES &&
  bytes.toString('latin1', 0, 4) === 'RIFF' &&
  bytes.toString('latin1', 8, 12) === 'WAVE';

function* chunksOf(wav: Buffer, overrun: () => Error): Generator<[tag: string, body: Buffer]> {
  for (let at = 12; at + 8 <= wav.length; ) {
    const size = wav.readUInt32LE(at + 4);
    const end = at + 8 + size;
    if (end > wav.length) throw overrun();
    yield [wav.toString('latin1', at, at + 4), wav.subarray(at + 8, end)];
    at = end + (size % 2);
  }
}

const formatOf = (body: Buffer) => ({
  code: body.readUInt16LE(0),
  channels: body.readUInt16LE(2),
  sampleRate: body.readUInt32LE(4),
  bits: body.readUInt16LE(14),
});

function fromFloats(data: Buffer): Buffer {
  const count = Math.floor(data.length / 4);
  const frames = Buffer.alloc(count * 2);
  for (let index = 0; index < count; index += 1) {
    const value = data.readFloatLE(index * 4);
    // So far out of range it is a glitch, and at full scale it would be a loud click.
    const sample = Math.abs(value) < 100 ? Math.max(-1, Math.min(1, value)) : 0;
    frames.writeInt16LE(Math.trunc(sample * 32_767), index * 2);
  }
  return frames;
}

/** The sound in an engine's file of 16-bit or float samples. */
export function readRecording(wav: Buffer): Recording {
  if (!isWav(wav)) throw new Error('Not a WAV file');
  const chunks = new Map(chunksOf(wav, () => new Error('A WAV chunk is cut short')));
  const format = chunks.get('fmt ');
  const data = chunks.get('data');
  if (!format || format.length < FORMAT_BYTES || !data) throw new Error('Incomplete WAV file');
  const { code, channels, sampleRate, bits } = formatOf(format);
  if (channels !== 1 || sampleRate < 8000 || sampleRate > 96_000) {
    throw new Error('One channel at 8,000 to 96,000 Hz is required');
  }
  if (code === FLOAT && bits === 32) return { sampleRate, frames: fromFloats(data) };
  if (code !== PCM || bits !== 16) throw new Error('Unsupported WAV encoding');
  // Half a sample at the end would turn whatever is joined to it into noise.
  return { sampleRate, frames: data.subarray(0, data.length - (data.length % 2)) };
}

/**
 * One WAV file of all recordings, with nothing between them. It ends where it gets too long to be handed
 * back: tasks called "€€€€" would otherwise keep a whole briefing from being heard.
 */
export function joinRecordings(recordings: readonly Recording[]): Buffer {
  const sampleRate = recordings[0]?.sampleRate;
  if (sampleRate === undefined) throw new Error('Nothing was spoken');
  if (recordings.some((recording) => recording.sampleRate !== sampleRate)) {
    throw new Error('The segments differ in their sample rate');
  }
  const parts = [Buffer.alloc(HEADER_BYTES), ...recordings.map(({ frames }) => frames)];
  const length = parts.reduce((sum, part) => sum + part.length, 0);
  const wav = Buffer.concat(parts, Math.min(length, MOST_AUDIO_BYTES));
  wav.write('RIFF', 0);
  wav.writeUInt32LE(wav.length - 8, 4);
  wav.write('WAVEfmt ', 8);
  wav.writeUInt32LE(FORMAT_BYTES, 16);
  wav.writeUInt16LE(PCM, 20);
  wav.writeUInt16LE(1, 22);
  wav.writeUInt32LE(sampleRate, 24);
  wav.writeUInt32LE(sampleRate * 2, 28);
  wav.writeUInt16LE(2, 32);
  wav.writeUInt16LE(16, 34);
  wav.write('data', 36);
  wav.writeUInt32LE(wav.length - HEADER_BYTES, 40);
  return wav;
}

/** The strict check that every recording of the trained voice has to pass. */
export function verifyPCM16WAV(bytes: unknown) {
  if (!isWav(bytes) || bytes.length > MOST_AUDIO_BYTES) {
    throw refusal(502, 'VESK trained speech worker did not produce a valid RIFF/WAVE');
  }
  if (bytes.readUInt32LE(4) + 8 !== bytes.length) {
    throw refusal(502, 'VESK WAVE truncated or size malformed');
  }
  let format: ReturnType<typeof formatOf> | undefined;
  let audioBytes = 0;
  for (const [tag, body] of chunksOf(bytes, () => refusal(502, 'VESK WAVE invalid PCM chunk'))) {
    if (tag === 'data') audioBytes += body.length;
    if (tag !== 'fmt ') continue;
    if (body.length < FORMAT_BYTES) throw refusal(502, 'VESK invalid fmt chunk');
    format = formatOf(body);
  }
  if (
    format?.code !== PCM ||
    format.channels !== 1 ||
    format.sampleRate !== TRAINED_RATE ||
    format.bits !== 16 ||
    audioBytes < 24_000 ||
    audioBytes > 24_000_000
  ) {
    throw refusal(502, 'Trained VESK engine returned incompatible audio');
  }
  return { sampleRate: TRAINED_RATE, channels: 1, audioSeconds: audioBytes / (TRAINED_RATE * 2) };
}
