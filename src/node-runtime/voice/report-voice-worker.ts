// The narrator's process: `{"text": …}` on standard input, one WAV file on standard output.
//
//   node report-voice-worker.js            the owner's approved voice
//   node report-voice-worker.js SCRATCH    the standard voice, which works in that folder

import { json } from 'node:stream/consumers';
import { is, read } from '../../public/common/shapes.js';
import { cutText, messageOf } from '../../public/common/text.js';
import { endOwnGroup, isProcessAlive } from '../common/child-process.js';
import { removeFolder } from '../common/files.js';
import { NarrationText } from './narrator.js';
import { LowMemoryError, speakApproved } from './report-voice-worker/approved-engine.js';
import { segmentsOf } from './report-voice-worker/segments.js';
import { speakStandard } from './report-voice-worker/standard-engine.js';
import { EXIT_LOW_MEMORY } from './voice.js';
import { joinRecordings } from './wav.js';

const ASKER_PROBE_MS = 250;

const Request = is.object({ text: NarrationText });

const asker = process.ppid;
/** A node that was stopped or killed can't remove the words that it was having spoken. */
const isAbandoned = (): boolean => process.ppid !== asker || !isProcessAlive(asker);
const abandoned = new AbortController();
setInterval(() => isAbandoned() && abandoned.abort(), ASKER_PROBE_MS).unref();

const [scratch] = process.argv.slice(2);
try {
  const { text } = read(Request, await json(process.stdin), () => new Error('Invalid text'));
  const recordings = scratch
    ? [await speakStandard(text, scratch)]
    : await speakApproved(segmentsOf(text), abandoned.signal);
  if (!isAbandoned()) process.stdout.write(joinRecordings(recordings));
} catch (error) {
  process.exitCode = error instanceof LowMemoryError ? EXIT_LOW_MEMORY : 1;
  if (!isAbandoned()) console.error(cutText(messageOf(error).replaceAll(/\s+/g, ' '), 300));
}
if (isAbandoned()) {
  if (scratch) await removeFolder(scratch);
  endOwnGroup();
}
