// The narrator's process: `{"text": …}` on standard input, one WAV file on standard output.
//
//   node report-voice-worker.js            the owner's approved voice
//   node report-voice-worker.js SCRATCH    the standard voice, which works in that folder

import { json } from 'node:stream/consumers';
import { is, read } from '../../public/common/shapes.js';
import { cutText, messageOf } from '../../public/common/text.js';
import { NarrationText } from './narrator.js';
import { LowMemoryError, speakApproved } from './report-voice-worker/approved-engine.js';
import { segmentsOf } from './report-voice-worker/segments.js';
import { speakStandard } from './report-voice-worker/standard-engine.js';
import { EXIT_LOW_MEMORY } from './voice.js';
import { joinRecordings } from './wav.js';

const Request = is.object({ text: NarrationText });

try {
  const [scratch] = process.argv.slice(2);
  const { text } = read(Request, await json(process.stdin), () => new Error('Invalid text'));
  const recordings = scratch
    ? [await speakStandard(text, scratch)]
    : await speakApproved(segmentsOf(text));
  process.stdout.write(joinRecordings(recordings));
} catch (error) {
  console.error(cutText(messageOf(error).replaceAll(/\s+/g, ' '), 300));
  process.exitCode = error instanceof LowMemoryError ? EXIT_LOW_MEMORY : 1;
}
