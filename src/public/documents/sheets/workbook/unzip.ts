// Reads single entries of a ZIP archive, and counts the bytes that really come out of them.

import { crc32 } from './crc32.js';
import { damaged, notAWorkbook, tooLarge } from './failures.js';
import { DIRECTORY_END, DIRECTORY_ENTRY, LOCAL_HEADER } from './zip.js';

/** The most bytes that may be unpacked from one archive, unless the caller allows more. */
const MOST_BYTES = 32 * 1024 * 1024;
const LARGEST_DIRECTORY = 4 * 1024 * 1024;
/**
 * Compressed data is unpacked in pieces of this size. The browser unpacks a whole piece before its
 * length can be checked, and the result can be a thousand times as long.
 */
const PIECE_BYTES = 8 * 1024;

const END_BYTES = 22;
const LONGEST_COMMENT = 0xffff;
const STORED = 0;
const DEFLATED = 8;
/**
 * Means that the real number is in a 64-bit field elsewhere. Programs that write an archive as a
 * stream do this for files of any size.
 */
const WIDE = 0xffffffff;
const WIDE_FIELD = 1;

type Bytes = Uint8Array<ArrayBuffer>;

interface Entry {
  readonly name: string;
  readonly method: number;
  readonly checksum: number;
  readonly packedSize: number;
  readonly offset: number;
}

export type Archive = Awaited<ReturnType<typeof openArchive>>;

const viewOf = async (file: Blob, start: number, length: number): Promise<DataView<ArrayBuffer>> =>
  new DataView(await file.slice(start, start + length).arrayBuffer());

const wideAt = (view: DataView, at: number): number => Number(view.getBigUint64(at, true));

async function findDirectory(file: Blob): Promise<{ start: number; length: number }> {
  const tailLength = Math.min(file.size, END_BYTES + LONGEST_COMMENT);
  const tail = await viewOf(file, file.size - tailLength, tailLength);
  let at = tail.byteLength - END_BYTES;
  while (at >= 0 && tail.getUint32(at, true) !== DIRECTORY_END) at -= 1;
  if (at < 0) {
    const isArchive =
      file.size >= 4 && (await viewOf(file, 0, 4)).getUint32(0, true) === LOCAL_HEADER;
    throw isArchive ? damaged() : notAWorkbook();
  }
  const length = tail.getUint32(at + 12, true);
  const start = tail.getUint32(at + 16, true);
  if (start !== WIDE && length !== WIDE) return { start, length };
  const wideEnd = await viewOf(file, wideAt(tail, at - 12), 56);
  return { start: wideAt(wideEnd, 48), length: wideAt(wideEnd, 40) };
}

/** The 64-bit numbers in an entry's extra fields. */
function wideNumbers(directory: DataView, start: number, end: number): number[] {
  for (let at = start; at + 4 <= end; at += 4 + directory.getUint16(at + 2, true)) {
    if (directory.getUint16(at, true) !== WIDE_FIELD) continue;
    const length = Math.min(directory.getUint16(at + 2, true) >> 3, 3);
    return Array.from({ length }, (_, index) => wideAt(directory, at + 4 + 8 * index));
  }
  return [];
}

async function readDirectory(file: Blob): Promise<ReadonlyMap<string, Entry>> {
  const { start, length } = await findDirectory(file);
  if (length > LARGEST_DIRECTORY) throw tooLarge();
  const directory = await viewOf(file, start, length);
  const decoder = new TextDecoder();
  const entries = new Map<string, Entry>();
  for (let at = 0; at < length; ) {
    if (directory.getUint32(at, true) !== DIRECTORY_ENTRY) throw damaged();
    const nameEnd = at + 46 + directory.getUint16(at + 28, true);
    const extraEnd = nameEnd + directory.getUint16(at + 30, true);
    const wide = wideNumbers(directory, nameEnd, extraEnd);
    const [, packedSize = 0, offset = 0] = [24, 20, 42].map((field) => {
      const number = directory.getUint32(at + field, true);
      return number === WIDE ? wide.shift() : number;
    });
    const name = decoder.decode(directory.buffer.slice(at + 46, nameEnd)).replaceAll('\\', '/');
    entries.set(name.toLowerCase(), {
      name,
      method: directory.getUint16(at + 10, true),
      checksum: directory.getUint32(at + 16, true),
      packedSize,
      offset,
    });
    at = extraEnd + directory.getUint16(at + 32, true);
  }
  return entries;
}

async function unpack(file: Blob, entry: Entry): Promise<ReadableStream<Bytes>> {
  const { method, packedSize, offset } = entry;
  const header = await viewOf(file, offset, 30);
  const isEntry = header.byteLength === 30 && header.getUint32(0, true) === LOCAL_HEADER;
  if (!isEntry || (method !== STORED && method !== DEFLATED)) throw damaged();
  const start = offset + 30 + header.getUint16(26, true) + header.getUint16(28, true);
  const packed = new Uint8Array((await viewOf(file, start, packedSize)).buffer);
  let at = 0;
  const pieces = new ReadableStream<Bytes>({
    pull(controller) {
      if (at < packed.length) controller.enqueue(packed.subarray(at, at + PIECE_BYTES));
      else controller.close();
      at += PIECE_BYTES;
    },
  });
  return method === STORED ? pieces : pieces.pipeThrough(new DecompressionStream('deflate-raw'));
}

export async function openArchive(file: Blob, mostBytes = MOST_BYTES) {
  const entries = await readDirectory(file).catch((error: unknown) => {
    // A length in the directory points beyond its end.
    throw error instanceof RangeError ? damaged() : error;
  });
  let unpacked = 0;

  return {
    /** As the archive spells them; a folder's ends in a slash. */
    names: [...entries.values()].map(({ name }) => name),
    /** Names match in either case. */
    has: (name: string) => entries.has(name.toLowerCase()),

    /** An entry's bytes in pieces. Nothing more is unpacked once the reader stops asking. */
    async *read(name: string): AsyncIterable<Bytes> {
      const entry = entries.get(name.toLowerCase());
      if (!entry) throw damaged();
      if (entry.packedSize > mostBytes) throw tooLarge();
      const reader = (await unpack(file, entry)).getReader();
      const next = () => reader.read().catch(() => Promise.reject(damaged()));
      let checksum = 0;
      try {
        for (let piece = await next(); !piece.done; piece = await next()) {
          unpacked += piece.value.length;
          if (unpacked > mostBytes) throw tooLarge();
          checksum = crc32(piece.value, checksum);
          yield piece.value;
        }
      } finally {
        reader.cancel().catch(() => {});
      }
      if (checksum !== entry.checksum) throw damaged();
    },
  };
}
