// How many pixels an image has, by the first bytes of its file. To find out by opening it would take
// the memory that the question is meant to spare.

import { hasJpegSignature, hasPngSignature } from './file-signatures.js';

export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

/** The segments of a JPEG file that begin a picture; C4, C8 and CC mean something else. */
const isFrame = (marker: number): boolean =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);

/**
 * Whether a marker begins a segment that says its length. Browsers pass over the others, of which no
 * picture needs one before its first frame; whoever takes what follows for a length gets lost.
 */
const hasLength = (marker: number): boolean =>
  marker >= 0xc0 && !(marker >= 0xd0 && marker <= 0xd9);

function jpegSize(view: DataView): ImageSize | null {
  for (let at = 2; at + 9 <= view.byteLength; ) {
    const marker = view.getUint8(at + 1);
    if (view.getUint8(at) !== 0xff) return null;
    // Any number of these may fill the space before a segment.
    if (marker === 0xff) at += 1;
    else if (isFrame(marker)) {
      return { height: view.getUint16(at + 5), width: view.getUint16(at + 7) };
    } else if (hasLength(marker)) at += 2 + view.getUint16(at + 2);
    else return null;
  }
  return null;
}

function webpSize(view: DataView): ImageSize | null {
  const text = (at: number): string =>
    String.fromCharCode(...[0, 1, 2, 3].map((place) => view.getUint8(at + place)));
  if (text(0) !== 'RIFF' || text(8) !== 'WEBP') return null;
  const number = (at: number): number => view.getUint32(at, true);
  switch (text(12)) {
    case 'VP8X':
      return { width: (number(24) & 0xffffff) + 1, height: (number(26) >>> 8) + 1 };
    case 'VP8L':
      return { width: (number(21) & 0x3fff) + 1, height: ((number(21) >>> 14) & 0x3fff) + 1 };
    case 'VP8 ':
      return { width: number(26) & 0x3fff, height: (number(26) >>> 16) & 0x3fff };
    default:
      return null;
  }
}

/** The size of a PNG, JPEG or WebP image, or null when the file doesn't say it. */
export function imageSizeOf(bytes: Uint8Array): ImageSize | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length < 30) return null;
  if (hasPngSignature(bytes)) return { width: view.getUint32(16), height: view.getUint32(20) };
  return hasJpegSignature(bytes) ? jpegSize(view) : webpSize(view);
}
