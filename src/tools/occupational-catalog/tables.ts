// Reads the published tables of occupations that people have put into a folder.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { parseCsv } from '../../public/documents/sheets/spreadsheet-engine/csv.js';

/** O*NET's tables quote nothing: a quotation mark in them is text. */
const parseTabs = (text: string): string[][] => text.split('\n').map((line) => line.split('\t'));

export function openTables(folder: string) {
  const names: readonly string[] = existsSync(folder) ? readdirSync(folder).sort() : [];
  const digests: Record<string, string> = {};

  function text(name: string): string {
    if (!names.includes(name)) return '';
    const bytes = readFileSync(join(folder, name));
    digests[name] = sha256Hex(bytes);
    // The decoder drops a byte order mark.
    return new TextDecoder().decode(bytes);
  }

  /** The cells of these columns in each row. A missing table has no rows. */
  function rows<const Columns extends readonly string[]>(name: string, columns: Columns) {
    if (!names.includes(name)) return [];
    const [header = [], ...body] = (/\.csv$/i.test(name) ? parseCsv : parseTabs)(text(name));
    const places = columns.map((column) => {
      const place = header.findIndex((heading) => heading.trim() === column);
      if (place === -1) throw new Error(`${join(folder, name)} has no column "${column}"`);
      return place;
    });
    return body
      .filter((row) => row.length > 1)
      .map((row) => places.map((place) => row[place]?.trim() ?? '')) as {
      [Place in keyof Columns]: string;
    }[];
  }

  /** `digests` names every file that was read. */
  return { names, digests, text, rows };
}

export type Tables = ReturnType<typeof openTables>;

/** The values of pairs by their keys, in their order. */
export function grouped<Value>(pairs: readonly (readonly [string, Value])[]) {
  const groups = new Map<string, Value[]>();
  for (const [key, value] of pairs) {
    const group = groups.get(key);
    if (group) group.push(value);
    else groups.set(key, [value]);
  }
  return (key: string): readonly Value[] => groups.get(key) ?? [];
}
