// Cuts a text into the pieces that an engine speaks one at a time.

import { cutText } from '../../../public/common/text.js';

const LONGEST_SEGMENT = 460;
const EARLIEST_CUT = 100;
const MOST_SEGMENTS = 12;

function cutLine(line: string): string[] {
  const segments: string[] = [];
  let rest = line.trim();
  while (rest.length > LONGEST_SEGMENT) {
    const blank = rest.lastIndexOf(' ', LONGEST_SEGMENT - 1);
    const head = cutText(rest, blank < EARLIEST_CUT ? LONGEST_SEGMENT : blank);
    segments.push(head.trim());
    rest = rest.slice(head.length).trim();
  }
  return rest ? [...segments, rest] : segments;
}

const endLine = (line: string): string => line.trim().replace(/(?<![.,:;!?])$/, '.');

/** A segment for each line, unless that makes too many: then the lines follow each other. */
export function segmentsOf(text: string): readonly string[] {
  const lines = text.replaceAll('\r', ' ').split('\n');
  const byLine = lines.flatMap(cutLine);
  // The voice pauses between two lines of one segment only where a sentence ends.
  const segments =
    byLine.length > MOST_SEGMENTS
      ? cutLine(
          lines
            .filter((line) => line.trim())
            .map(endLine)
            .join(' '),
        )
      : byLine;
  if (segments.length > MOST_SEGMENTS) throw new Error('The text has too many segments');
  return segments;
}
