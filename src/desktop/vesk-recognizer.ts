// Listens to the microphone and prints what it hears, one JSON object to a line. No sound leaves it.
//
//   node vesk-recognizer.js --model FOLDER --stop-file PATH
//
// It ends when the stop file appears, or when its input closes because its program is gone.

import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { messageOf } from '../public/common/text.js';
import { loadEngine, openMicrophone } from './vesk-recognizer/engine.js';

const { model = '', 'stop-file': stopFile = '' } = parseArgs({
  options: { model: { type: 'string' }, 'stop-file': { type: 'string' } },
}).values;

const print = (line: object): void => void process.stdout.write(`${JSON.stringify(line)}\n`);
const peakOf = (frame: Int16Array): number =>
  frame.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), 0) / 32_768;

let isAbandoned = false;
const abandon = (): void => {
  isAbandoned = true;
};
process.stdin.on('end', abandon).on('error', abandon).resume();
process.stdout.on('error', abandon);

async function isWanted(): Promise<boolean> {
  // The engine and the microphone block the event loop. Only this pause lets Node notice that the
  // input has closed.
  await nextTurn();
  return !isAbandoned && !existsSync(stopFile);
}

/** The error type to report if the present step fails. */
let errorType = 'model_unavailable';

async function listen(): Promise<void> {
  const hear = loadEngine(dirname(model), model);
  if (!(await isWanted())) return;
  errorType = 'microphone_unavailable';
  // Nothing closes the microphone but the end of this process, because the call for that hangs when
  // the sound server has died.
  const readFrame = openMicrophone(dirname(model));
  let isReady = false;
  while (await isWanted()) {
    errorType = 'microphone_unavailable';
    const frame = readFrame();
    if (!frame) continue;
    // A device that was asleep hears nothing for a second after it was opened.
    if (!isReady) print({ event: 'ready' });
    isReady = true;
    print({ event: 'level', peak: Number(peakOf(frame).toFixed(6)) });
    errorType = 'recognition_failed';
    const utterance = hear(frame);
    if (utterance) print({ event: 'speech', ...utterance });
  }
}

try {
  await listen();
  print({ event: 'stopped' });
} catch (error) {
  console.error(messageOf(error));
  print({ event: 'error', error_type: errorType });
  process.exitCode = 2;
}
process.stdin.destroy();
