// Measures how fast Wovent is, always against something well known on the same machine and in the
// same run, so that the figures mean the same everywhere. Prints a table and keeps nothing.
//
//   node --expose-gc dist/tools/bench.js [set …]    runs all sets, or the named ones
import { logRows } from './bench/log-rows.js';
import { nodeRows } from './bench/node-rows.js';
import { pageRows } from './bench/page-rows.js';
import type { RowSet } from './bench/row.js';

/** A further set is a module in bench/ and a line here. */
const sets: Readonly<Record<string, RowSet>> = {
  log: logRows,
  node: nodeRows,
  page: pageRows,
};

const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !Object.hasOwn(sets, name));
if (unknown.length > 0) {
  console.error(`No such set: ${unknown.join(', ')}. There are: ${Object.keys(sets).join(', ')}`);
  process.exit(2);
}

const line = (name: string, ratio: string, limit: string): void =>
  console.log(`${name.padEnd(76)}${ratio.padStart(8)}${limit.padStart(9)}`);

line('', 'ratio', 'at most');
for (const [name, rows] of Object.entries(sets)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue;
  for await (const { title, ratio, limit } of rows()) {
    line(title, ratio.toFixed(3), `${limit}${ratio > limit ? ' !' : '  '}`);
  }
}
