// Cuts a source into the passages that are quoted. People write a rule and its limit side by side, as in
// "Ibuprofen is fine for Leo. At most twice a day.", and nothing but reading tells that they belong together.
// So a short lesson is quoted whole, and a long one in pieces that can be read at a glance, each with the
// sentences around it.

import { oneLine } from '../../../public/common/text.js';

const LONGEST_PASSAGE = 300;
/**
 * Where a long line may be cut: after a sentence, but not after a question, whose answer follows. What ends
 * with a short word can be an abbreviation. The duties of an occupation are written as "1) …; 2) …".
 */
const BREAK =
  /(?<=[\p{L}\p{M}]{4}[.!]["”')]? |[।۔] )(?=[\p{Lu}\p{Lo}"“])|(?<=[。！｡][」』”）]? ?)(?![ 。！｡」』”）]|$)|(?<=; )(?=\d\))/u;
const SENTENCE_END = /[.!।۔。！｡]["”')」』）]?$/;
const LIST_ITEM = /^(?:[-–*•]|\d\d?[.)]|[a-z]\)) /;

interface Part {
  /** What the part is found by */
  own: string;
  /** With a sentence on either side: "It" may stand for what comes before, and a limit may follow. */
  quote: string;
}

/**
 * What goes on from the line before stays with it: a wrapped line without its "not", the text below a heading
 * such as "Forbidden", and an item of a list without the "Never:" above it say the opposite alone.
 */
export function quotableParts(content: string): readonly Readonly<Part>[] {
  const parts: Part[] = [];
  let previous = '';
  const add = (text: string, joint: string, isBound: boolean): void => {
    const last = parts.at(-1);
    if (last) last.quote += joint + text;
    if (last && (isBound || last.own.length + text.length < LONGEST_PASSAGE)) {
      last.own += joint + text;
    } else parts.push({ own: text, quote: last ? previous + joint + text : text });
    previous = text;
  };
  let isUnfinished = false;
  let isAnnounced = false;
  for (const paragraph of content.split(/\n\s*\n/)) {
    const lines = paragraph.split('\n').map(oneLine).filter(Boolean);
    for (const line of lines) {
      const isListed = isAnnounced || LIST_ITEM.test(line);
      const isLong = line.length > LONGEST_PASSAGE && !isListed;
      const [first = '', ...others] = isLong ? line.split(BREAK) : [line];
      add(first, '\n', isListed || isUnfinished);
      for (const sentence of others) add(sentence, '', false);
      isUnfinished = !SENTENCE_END.test(line);
      isAnnounced ||= line.endsWith(':');
    }
    // What stands alone may be the heading of the next paragraph.
    isUnfinished &&= lines.length === 1 && !isAnnounced;
    isAnnounced = lines.at(-1)?.endsWith(':') ?? false;
  }
  return parts;
}
