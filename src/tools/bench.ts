// Measures how fast Wovent is, always against something well known on the same machine and in the
// same run, so that the figures mean the same everywhere. Prints a table and keeps nothing.
//
//   node --expose-gc dist/tools/bench.js [set …]    runs all sets, or the named ones

import { makeScratchFolder, removeFolder } from '../node-runtime/common/files.js';
import { bridgeRows } from './bench/bridge-rows.js';
import { desktopRows } from './bench/desktop-rows.js';
import { engineRows } from './bench/engine-rows.js';
import { lightRows } from './bench/light-rows.js';
import { logRows } from './bench/log-rows.js';
import { meshRows } from './bench/mesh-rows.js';
import { messengerRows } from './bench/messenger-rows.js';
import { missionRows } from './bench/mission-rows.js';
import { nodeRows } from './bench/node-rows.js';
import { packRows } from './bench/pack-rows.js';
import { pageRows } from './bench/page-rows.js';
import { reportRows } from './bench/report-rows.js';
import { reviewRows } from './bench/review-rows.js';
import { roomRows } from './bench/room-rows.js';
import type { RowSet } from './bench/row.js';
import { startRows } from './bench/start-rows.js';
import { vaultRows } from './bench/vault-rows.js';
import { voiceRows } from './bench/voice-rows.js';

/** A further set is a module in bench/ and a line here. */
const sets: Readonly<Record<string, RowSet>> = {
  log: logRows,
  node: nodeRows,
  rooms: roomRows,
  light: lightRows,
  mesh: meshRows,
  messenger: messengerRows,
  vault: vaultRows,
  engine: engineRows,
  missions: missionRows,
  reviews: reviewRows,
  voice: voiceRows,
  bridge: bridgeRows,
  packs: packRows,
  page: () => pageRows(),
  sheet: () => pageRows('sheet-in-page'),
  workforce: () => pageRows('workforce-in-page'),
  reports: reportRows,
  start: startRows,
  desktop: desktopRows,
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
  const folder = await makeScratchFolder('wovent-bench-');
  try {
    for await (const { title, ratio, limit } of rows(folder)) {
      line(title, ratio.toFixed(3), `${limit}${ratio > limit ? ' !' : '  '}`);
    }
  } finally {
    await removeFolder(folder);
  }
}
