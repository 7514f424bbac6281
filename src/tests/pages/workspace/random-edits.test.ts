// Several people write into one note, half of the time without a connection. Whatever they do, in the end all have the
// same text, and nothing is out of sight but what somebody is asked about.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getRecord, type WorkspaceOperation } from '../../../public/log/core.js';
import type { Change } from '../../../public/ui/page.js';
import {
  appendChanges,
  dateNewEdits,
  markSent,
  mergeTrusted,
  newWorkspace,
  unsentEdits,
} from '../../../public/workspace/state.js';
import { mergesDue } from '../../../public/workspace/versions.js';
import { allConflicts } from '../support/page-device.js';

const SEEDS = 12;
const EDITS = 60;
const PEOPLE = ['anna', 'ben', 'carla', 'dan'];

/** The same numbers below `limit` for the same seed. */
function numbersFrom(seed: number): (limit: number) => number {
  let state = seed * 7919;
  return (limit) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
}

function openDevice(name: string, room: WorkspaceOperation[]) {
  const writers = new Map<string, string>();
  const workspace = newWorkspace({ id: 'o', secret: '', name: '', kind: '', created: 1 });
  const view = Object.assign(workspace, { writerOf: (id: string) => writers.get(id) ?? '' });
  const exchange = (): void => {
    const known = new Set(room.map(({ opId }) => opId));
    room.push(...unsentEdits(workspace).filter(({ opId }) => !known.has(opId)));
    mergeTrusted(workspace, room);
    markSent(
      workspace,
      room.map(({ opId }) => opId),
    );
    for (const { opId, actor } of room) writers.set(opId, actor);
  };
  return {
    name,
    lines: (): readonly string[] =>
      String(getRecord(workspace.ops, 'note', 'n')?.values.body).split('\n'),
    conflicts: () => allConflicts(view, name),
    write(changes: readonly Change[], time: number): void {
      const before = workspace.ops.length;
      appendChanges(workspace, changes, name);
      dateNewEdits(workspace, before, time);
    },
    async synchronize(): Promise<void> {
      exchange();
      mergeTrusted(workspace, await mergesDue(workspace, () => true));
      exchange();
    },
  };
}

const noteOf = (lines: readonly string[]): Change => ({
  entityType: 'note',
  entityId: 'n',
  patch: { body: lines.join('\n') },
});

const LETTERS = 'abcdefghijklmnopqrstuvwxyz';
/** A word that begins and ends unlike the others. */
const wordOf = (count: number): string =>
  `${LETTERS[count % 26]}${count}${LETTERS[(count * 7 + 3) % 26]}`;

/** The words that must stay, each with its writer and the line in which it was written. */
type Words = Map<string, { readonly writer: string; readonly line: string }>;

/** Somebody adds a line, adds a word to one, or removes one. */
function changeLines(
  lines: readonly string[],
  {
    writer,
    word,
    below,
    words,
  }: {
    readonly writer: string;
    readonly word: string;
    readonly below: (limit: number) => number;
    readonly words: Words;
  },
): readonly string[] {
  const [kind, place] = [below(10), below(lines.length)];
  const [line = '', ...others] = (lines[place] ?? '').split(' ');
  if (kind < 6 || lines.length < 3) {
    words.set(word, { writer, line: word });
    return lines.toSpliced(kind < 4 ? lines.length : place, 0, word);
  }
  // Whoever sees what stands in a line and changes it has given up what they had written there themselves.
  for (const [each, known] of words) {
    const isOwn = known.writer === writer && known.line === line && !others.includes(each);
    if (isOwn && each !== line) words.delete(each);
  }
  if (kind < 9) {
    words.set(word, { writer, line });
    return lines.with(place, `${lines[place]} ${word}`);
  }
  for (const each of [line, ...others]) words.delete(each);
  return lines.toSpliced(place, 1);
}

async function writeAtRandom(seed: number): Promise<void> {
  const below = numbersFrom(seed);
  const room: WorkspaceOperation[] = [];
  const devices = PEOPLE.map((name) => openDevice(name, room));
  const words: Words = new Map();
  const meet = async (): Promise<void> => {
    for (const _ of [1, 2]) for (const device of devices) await device.synchronize();
  };
  const start = ['tent', 'stove', 'rope'];
  for (const word of start) words.set(word, { writer: '', line: word });
  devices[0]?.write([noteOf(start)], Date.UTC(2027, 0));
  await meet();
  for (let count = 1; count <= EDITS; count += 1) {
    const device = devices[below(devices.length)];
    assert(device);
    const change = { writer: device.name, word: wordOf(count), below, words };
    device.write([noteOf(changeLines(device.lines(), change))], Date.UTC(2027, 0, 1, 0, count));
    if (below(2) === 0) await device.synchronize();
  }
  await meet();

  const texts = devices.map((device) => device.lines().join('\n'));
  assert.equal(new Set(texts).size, 1, 'all have the same text');
  const shown = texts[0]?.split(/\s/) ?? [];
  assert.deepEqual(shown, [...new Set(shown)], 'nothing is doubled');
  const offered = devices.flatMap((device) => device.conflicts().map(({ text }) => text));
  const isOffered = (word: string): boolean =>
    offered.some((text) => text.split(/\s/).includes(word));
  const lost = [...words.keys()].filter((word) => !shown.includes(word) && !isOffered(word));
  assert.deepEqual(lost, [], 'nothing is lost');

  const size = room.length;
  await meet();
  assert.equal(room.length, size, 'nobody merges any more');

  // Each of them decides at once, until there is nothing left to decide.
  for (let left = offered.length; left > 0; left -= 1) {
    for (const device of devices) {
      const [conflict] = device.conflicts();
      if (!conflict) continue;
      const { text, present, parents } = conflict;
      const lines = (below(2) === 0 ? text : present).split('\n');
      device.write([{ ...noteOf(lines), parents }], Date.UTC(2027, 1));
    }
    await meet();
  }
  for (const device of devices) assert.deepEqual(device.conflicts(), []);
}

test('whatever several people write at once, nothing gets lost or doubled', async (t) => {
  for (let seed = 1; seed <= SEEDS; seed += 1)
    await t.test(`seed ${seed}`, () => writeAtRandom(seed));
});
