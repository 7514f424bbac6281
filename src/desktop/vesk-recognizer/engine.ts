// The speech engine and the microphone, from the packages that the setup has installed. The engine's
// own binding does not load in this Node, so its library is called directly.

import { createRequire } from 'node:module';
import { join } from 'node:path';
import { is } from '../../public/common/shapes.js';
import { parseJson } from '../../public/common/text.js';
import { libraryFile, packagesFolder } from './installation.js';

/** The sample rate of the speech model, and the only one that the microphone's package delivers. */
const SAMPLE_RATE = 16_000;
/** 80 ms of sound. The live wave is redrawn once for each frame. */
const FRAME_SAMPLES = 1280;
/** A device that was asleep takes longer to deliver than one read waits. */
const MOST_MISSED_READS = 4;

const EngineResult = is.object({
  text: is.text(),
  result: is.optional(is.list(is.object({ conf: is.number() }))),
});

export interface Utterance {
  readonly text: string;
  readonly confidence: number;
}

/** Takes the next frame of sound, and gives an utterance when that frame has ended one. */
export type Hear = (frame: Int16Array) => Utterance | null;

/** Waits for the next frame of the microphone; null when none came for about a second. */
type ReadFrame = () => Int16Array | null;

interface Recorder {
  start(): void;
  readSync(): Int16Array;
}

interface ForeignCalls {
  load(file: string): { func(declaration: string): (...args: unknown[]) => unknown };
}

const packagesIn = (root: string) => createRequire(join(packagesFolder(root), 'package.json'));

export function loadEngine(root: string, model: string): Hear {
  const file = libraryFile(root);
  if (!file) throw new Error('The speech engine has no library for this system');
  const library = (packagesIn(root)('koffi') as ForeignCalls).load(file);
  const setLogLevel = library.func('void vosk_set_log_level(int)');
  const newModel = library.func('void *vosk_model_new(const char *)');
  const newRecognizer = library.func('void *vosk_recognizer_new(void *, float)');
  const setWords = library.func('void vosk_recognizer_set_words(void *, int)');
  const accept = library.func('int vosk_recognizer_accept_waveform(void *, const void *, int)');
  const result = library.func('const char *vosk_recognizer_result(void *)');

  setLogLevel(-1);
  const loaded = newModel(model);
  const recognizer = loaded && newRecognizer(loaded, SAMPLE_RATE);
  if (!recognizer) throw new Error('The speech engine cannot read its model');
  // The engine gives its confidence only for single words.
  setWords(recognizer, 1);

  return (frame) => {
    const hasEnded = Number(accept(recognizer, frame, frame.byteLength));
    if (hasEnded < 0) throw new Error('The speech engine failed');
    const heard = hasEnded ? parseJson(String(result(recognizer))) : null;
    if (!EngineResult(heard) || heard.text.trim() === '') return null;
    const words = heard.result ?? [];
    const confidence = words.reduce((sum, { conf }) => sum + conf, 0) / (words.length || 1);
    return { text: heard.text, confidence };
  };
}

export function openMicrophone(root: string): ReadFrame {
  const { PvRecorder } = packagesIn(root)('@picovoice/pvrecorder-node') as {
    readonly PvRecorder: new (frameLength: number) => Recorder;
  };
  const recorder = new PvRecorder(FRAME_SAMPLES);
  recorder.start();
  let missed = 0;
  return () => {
    try {
      const frame = recorder.readSync();
      missed = 0;
      return frame;
    } catch (error) {
      missed += 1;
      if (missed > MOST_MISSED_READS) throw error;
      return null;
    }
  };
}
