// Cuts a source into the passages that are quoted. People write a rule and its limit side by side, as in
// "Ibuprofen is fine for Leo. At most twice a day.", and nothing but reading tells that they belong together.
// So a short lesson is quoted whole, and a long one in pieces that can be read at a glance, each with what
// stands around it.

import { oneLine } from '../../../public/common/text.js';

const LONGEST_PASSAGE = 300;
/** A passage is about as long with what stands around it, so up to this length nothing is left out. */
const LONGEST_WHOLE = 500;
/**
 * Where a line may be cut: after a sentence, but not after a question, whose answer follows. What ends with a
 * short word can be an abbreviation. The duties of an occupation are written as "1) …; 2) …".
 */
const BREAK =
  /(?<=[\p{L}\p{M}]{4}[.!]["”')]? |[।۔] )(?=[\p{Lu}\p{Lo}"“])|(?<=[。！｡][」』”）]? ?)(?![ 。！｡」』”）]|$)|(?<=; )(?=\d\))/u;
const SENTENCE_END = /[.!।۔。！｡]["”')」』）]?$/;
const LIST_ITEM = /^\n?(?:[-–*•]|\d\d?[.)]|[a-z]\)) /;
const isItem = (line: string): boolean => LIST_ITEM.test(line);
/** A long line without a full stop, such as a list of prices, is cut after commas, or else between words. */
const CLAUSES = /[^]{1,100}(?:[,;] |[،、，；] ?)|[^]{1,100}(?: |$)|\S+ ?/gu;

export interface Piece {
  readonly text: string;
  readonly place: number;
  /** The place of the piece that may lead into this one, as "Never:" does */
  readonly lead: number;
}

interface Part {
  /** What the part is found by */
  readonly own: string;
  /** With its neighbours: "It" may stand for what comes before, and a limit may follow. */
  readonly pieces: readonly Piece[];
}

/**
 * What goes on from the line before stays with it: a wrapped line without its "not", the text below a heading
 * such as "Forbidden", and an item of a list without the "Never:" above it say the opposite alone.
 */
function boundLines(content: string): string[][] {
  const groups: string[][] = [];
  let isUnfinished = false;
  let isAnnounced = false;
  for (const paragraph of content.split(/\n\s*\n/)) {
    const lines = paragraph.split('\n').map(oneLine).filter(Boolean);
    for (const line of lines) {
      const isListed = isAnnounced || isItem(line);
      const isWhole = SENTENCE_END.test(line) && !isUnfinished && line.length <= LONGEST_PASSAGE;
      const [first = '', ...others] = isListed || isWhole ? [line] : line.split(BREAK);
      const last = groups.at(-1);
      if (last && (isListed || isUnfinished)) last.push(`\n${first}`);
      else groups.push([last ? `\n${first}` : first]);
      groups.push(...others.map((sentence) => [sentence]));
      isUnfinished = !SENTENCE_END.test(line);
      isAnnounced ||= line.endsWith(':');
    }
    // What stands alone may be the heading of the next paragraph.
    isUnfinished &&= lines.length === 1;
    isAnnounced = lines.at(-1)?.endsWith(':') ?? false;
  }
  return groups;
}

function piecesOf(content: string): Piece[] {
  const pieces: Piece[] = [];
  for (const lines of boundLines(content)) {
    const whole = lines.join('');
    let lead = pieces.length;
    const add = (text: string): void => {
      pieces.push({ text, place: pieces.length, lead });
    };
    if (whole.length <= LONGEST_PASSAGE) {
      add(whole);
      continue;
    }
    for (const [place, line] of lines.entries()) {
      const isLong = line.length > LONGEST_PASSAGE;
      for (const text of (isLong && line.match(CLAUSES)) || [line]) add(text);
      const leadsIntoList = !isItem(line) && isItem(lines[place + 1] ?? '');
      if (leadsIntoList || line.endsWith(':')) lead = pieces.length - 1;
    }
  }
  return pieces;
}

export function quotableParts(content: string): readonly Part[] {
  const pieces = piecesOf(content);
  const whole = pieces.map(({ text }) => text).join('');
  if (whole && whole.length <= LONGEST_WHOLE) return [{ own: whole, pieces }];
  const parts: { own: string; start: number; end: number }[] = [];
  for (const { text, place } of pieces) {
    const last = parts.at(-1);
    if (last && last.own.length + text.length <= LONGEST_PASSAGE) {
      last.own += text;
      last.end = place + 1;
    } else parts.push({ own: text, start: place, end: place + 1 });
  }
  return parts.map(({ own, start, end }) => {
    const around = pieces.slice(Math.max(start - 1, 0), end + 1);
    const lead = pieces[around[0]?.lead ?? 0];
    return { own, pieces: lead ? [lead, ...around] : around };
  });
}

/** The text of parts of one source, in its order. "…" stands for what is left out between them. */
export function quoteOf(pieces: readonly Piece[]): string {
  let quote = '';
  let next = 0;
  for (const { text, place } of [...new Set(pieces)].sort((a, b) => a.place - b.place)) {
    if (quote && place > next) quote = `${quote.trimEnd()}${text.startsWith('\n') ? '\n…' : ' … '}`;
    quote += text;
    next = place + 1;
  }
  return quote.trim();
}
