// Scans XML as it arrives. No tree is built: with one, a hostile sheet of a few megabytes holds the
// page for many seconds. Names come without their namespace prefix, which each writer chooses freely.

import { damaged, tooLarge } from './failures.js';

/**
 * The most characters of one tag together with the text before it. A workbook's longest cell has
 * 32767.
 */
const LONGEST_STRETCH = 512 * 1024;

/** Reads the attributes of the tag at hand; most tags are passed over without that. */
export type Attributes = () => ReadonlyMap<string, string>;

/** Whether an attribute says yes, in either of the ways in which it may. */
export const isTrue = (attribute: string | undefined): boolean =>
  attribute === '1' || attribute === 'true';

export interface XmlReader {
  open(name: string, attributes: Attributes): void;
  close?(name: string): void;
  text?(text: string): void;
  /** Whether the rest of the file is of no interest. */
  isDone?(): boolean;
}

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
};
const REFERENCE = /&(?:(amp|lt|gt|quot|apos)|#(\d{1,7})|#x([\da-fA-F]{1,6}));/g;
const ATTRIBUTE = /\s+([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/gy;
const NAME = /[^\s/>]*/y;
/** The beginning and the end of everything that begins with "<" but isn't a tag. */
const ASIDES = [
  ['<![CDATA[', ']]>'],
  ['<!--', '-->'],
  ['<?', '?>'],
] as const;

const localName = (name: string): string => name.slice(name.indexOf(':') + 1);
const withLineFeeds = (text: string): string => text.replace(/\r\n?/g, '\n');

const decode = (text: string): string =>
  withLineFeeds(text).replace(REFERENCE, (_, name?: string, decimal?: string, hex?: string) => {
    if (name !== undefined) return ENTITIES[name] ?? '';
    const code = Number(decimal ?? `0x${hex}`);
    if (code > 0x10ffff) throw damaged();
    return String.fromCodePoint(code);
  });

function readAttributes(text: string): ReadonlyMap<string, string> {
  const attributes = new Map<string, string>();
  ATTRIBUTE.lastIndex = 0;
  for (let match = ATTRIBUTE.exec(text); match; match = ATTRIBUTE.exec(text)) {
    const [, name = '', doubleQuoted, singleQuoted = ''] = match;
    if (!name.startsWith('xmlns'))
      attributes.set(localName(name), decode(doubleQuoted ?? singleQuoted));
  }
  return attributes;
}

/** Where the tag that begins at `start` has its ">", or -1. A quoted value may hold one too. */
function endOfTag(xml: string, start: number): number {
  let quote = '';
  for (let at = start; at < xml.length; at++) {
    const character = xml.charAt(at);
    if (quote !== '') quote = character === quote ? '' : quote;
    else if (character === '>') return at;
    else if (character === '"' || character === "'") quote = character;
  }
  return -1;
}

/** Tells a reader what a file holds, in order. A file that ends inside an element is damaged. */
export async function scanXml(pieces: AsyncIterable<Uint8Array>, reader: XmlReader): Promise<void> {
  const decoder = new TextDecoder();
  let xml = '';
  let depth = 0;
  let hasRoot = false;

  /**
   * This function and the next report what begins at `start` to the reader. They return where it
   * ends, or -1 when its end hasn't arrived yet.
   */
  function scanTag(start: number): number {
    const end = endOfTag(xml, start);
    if (end < 0) return -1;
    const closes = xml.charAt(start + 1) === '/';
    const nameStart = start + (closes ? 2 : 1);
    NAME.lastIndex = nameStart;
    NAME.test(xml);
    const nameEnd = NAME.lastIndex;
    const name = localName(xml.slice(nameStart, nameEnd));
    if (!closes) {
      depth += 1;
      hasRoot = true;
      reader.open(name, () => readAttributes(xml.slice(nameEnd, end)));
    }
    if (closes || xml.charAt(end - 1) === '/') {
      depth -= 1;
      reader.close?.(name);
    }
    return end + 1;
  }

  function scanAside(start: number): number {
    const [opening, closing] = ASIDES.find(([text]) => xml.startsWith(text, start)) ?? [];
    if (opening === undefined) {
      // A file with a document type declaration is refused. No workbook needs one, and the entities
      // that it defines could expand without limit.
      if (xml.includes('>', start)) throw damaged();
      return -1;
    }
    const end = xml.indexOf(closing, start + opening.length);
    if (end < 0) return -1;
    if (closing === ']]>') reader.text?.(withLineFeeds(xml.slice(start + opening.length, end)));
    return end + closing.length;
  }

  for await (const piece of pieces) {
    xml += decoder.decode(piece, { stream: true });
    let at = 0;
    for (let start = xml.indexOf('<'); start >= 0; start = xml.indexOf('<', at)) {
      if (start > at) reader.text?.(decode(xml.slice(at, start)));
      at = start;
      const kind = xml.charAt(start + 1);
      const end = kind === '!' || kind === '?' ? scanAside(start) : scanTag(start);
      if (end < 0) break;
      if (reader.isDone?.()) return;
      at = end;
    }
    xml = xml.slice(at);
    if (xml.length > LONGEST_STRETCH) throw tooLarge();
  }
  if (!hasRoot || depth !== 0) throw damaged();
}
