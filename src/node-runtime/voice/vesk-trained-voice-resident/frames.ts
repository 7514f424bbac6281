// What the resident worker prints: four letters for the kind, the body's length in four bytes, the body.

import { is } from '../../../public/common/shapes.js';
import { refusal } from '../../common/refusal.js';
import { MOST_AUDIO_BYTES } from '../voice.js';

const MAX_FRAME = MOST_AUDIO_BYTES;
const HEAD_BYTES = 8;
const Kind = is.oneOf('VRDY', 'VWAV', 'VERR', 'VBYE');

export interface Frame {
  readonly kind: 'VRDY' | 'VWAV' | 'VERR' | 'VBYE';
  readonly body: Buffer;
}

/** Takes one worker's output piece by piece and gives the frames that each piece completes. */
export function createFrameReader(): (bytes: Buffer) => Generator<Frame> {
  // Joined only once a frame is whole: a recording comes in a hundred pieces.
  let parts: Buffer[] = [];
  let held = 0;
  let needed = HEAD_BYTES;
  return function* ingest(bytes) {
    parts.push(bytes);
    held += bytes.length;
    while (held >= needed) {
      const buffer = Buffer.concat(parts);
      const kind = buffer.toString('latin1', 0, 4);
      const length = buffer.readUInt32BE(4);
      if (length > MAX_FRAME || !Kind(kind))
        throw refusal(502, 'VESK voice worker protocol corrupt');
      const end = HEAD_BYTES + length;
      if (held < end) {
        needed = end;
        return;
      }
      parts = [buffer.subarray(end)];
      held -= end;
      needed = HEAD_BYTES;
      yield { kind, body: buffer.subarray(HEAD_BYTES, end) };
    }
  };
}
