// Writes a ZIP archive. Its entries are stored as they are: a sheet of this size needs no packing.

import { crc32 } from './crc32.js';

export const LOCAL_HEADER = 0x04034b50;
export const DIRECTORY_ENTRY = 0x02014b50;
export const DIRECTORY_END = 0x06054b50;

const VERSION = 20;
/** 1 January 1980, the earliest date that an archive can name. */
const DATE = 0x21;

const short = (value: number): number[] => [value & 0xff, (value >>> 8) & 0xff];
const long = (value: number): number[] => [...short(value), ...short(value >>> 16)];

/** An archive of text files by their names. */
export function zip(files: Readonly<Record<string, string>>): Blob {
  const encoder = new TextEncoder();
  const parts: Uint8Array<ArrayBuffer>[] = [];
  const directory: number[] = [];
  let offset = 0;
  for (const [path, text] of Object.entries(files)) {
    const name = encoder.encode(path);
    const content = encoder.encode(text);
    // Flags, method and time are zero, and there is no extra field.
    const description = [
      ...[VERSION, 0, 0, 0, DATE].flatMap(short),
      ...[crc32(content), content.length, content.length].flatMap(long),
      ...[name.length, 0].flatMap(short),
    ];
    const header = Uint8Array.from([...long(LOCAL_HEADER), ...description, ...name]);
    parts.push(header, content);
    directory.push(...long(DIRECTORY_ENTRY), ...short(VERSION), ...description);
    // No comment, the first disk, no attributes.
    directory.push(...[0, 0, 0].flatMap(short), ...long(0), ...long(offset), ...name);
    offset += header.length + content.length;
  }
  const count = Object.keys(files).length;
  const end = [
    ...long(DIRECTORY_END),
    ...[0, 0, count, count].flatMap(short),
    ...[directory.length, offset].flatMap(long),
    ...short(0),
  ];
  return new Blob([...parts, Uint8Array.from([...directory, ...end])]);
}
