// What an edit costs in a workspace of years, and a pull on a node that has many of them.
import { randomBytes, randomUUID } from 'node:crypto';
import { copyFile, readFile } from 'node:fs/promises';
import { roomProof, sealOperation } from '../../node-runtime/common/envelopes.js';
import { createWorkspaceRooms, roomPath } from '../../node-runtime/workspace/workspace-rooms.js';
import { compareTimes, type Row } from './row.js';
import { sampleLog } from './sample-log.js';

/** A busy club has so many after a year. */
const YEAR_ENVELOPES = 5600;
const CLUBS = 60;
const EDITS = 20;
const PULLED_ENVELOPES = 20;

/** How many bytes this process has written to files and connections so far; only Linux tells. */
async function bytesWritten(): Promise<number> {
  const counts = await readFile('/proc/self/io', 'utf8');
  return Number(/^wchar: (\d+)$/m.exec(counts)?.[1]);
}

export async function* roomRows(root: string): AsyncGenerator<Row> {
  const key = randomBytes(32);
  const proof = roomProof(key);
  const log = sampleLog().slice(0, YEAR_ENVELOPES);
  const messages = log.map((operation) => sealOperation(key, operation));
  const rooms = createWorkspaceRooms(root);
  const clubs = Array.from({ length: CLUBS }, () => randomUUID());
  const [first = '', ...others] = clubs;
  await rooms.writeRoom(first, { proof, messages });
  for (const club of others) await copyFile(roomPath(root, first), roomPath(root, club));

  const edits = log.slice(0, EDITS).map((operation) => sealOperation(key, operation));
  const editIn = async (club: string): Promise<void> => {
    for (const edit of edits) await rooms.appendToRoom(club, [edit]);
  };
  const fresh = async (): Promise<string> => {
    const club = randomUUID();
    await rooms.writeRoom(club, { proof, messages: [] });
    return club;
  };
  yield {
    title: 'an edit in a room of 5,600 changes / in a new one',
    ratio: await compareTimes(
      { run: () => editIn(first) },
      { prepare: fresh, run: async (club) => editIn(await club) },
    ),
    limit: 2,
  };

  if (process.platform === 'linux') {
    const before = await bytesWritten();
    await editIn(first);
    yield {
      title: 'what an edit writes in a room of 5,600 changes / its own bytes',
      ratio: ((await bytesWritten()) - before) / JSON.stringify(edits).length,
      limit: 5,
    };
  }

  const pull = async (club: string): Promise<void> => {
    const { total = 0 } = (await rooms.roomState(club)) ?? {};
    const room = await rooms.openRoomFrom(club, total - PULLED_ENVELOPES);
    await room?.envelopesText(total - PULLED_ENVELOPES, total);
  };
  yield {
    title: 'pulls from 60 rooms of 5,600 changes by turns / as many from one of them',
    ratio: await compareTimes(
      {
        async run() {
          for (const club of clubs) await pull(club);
        },
      },
      {
        async run() {
          for (const _ of clubs) await pull(first);
        },
      },
    ),
    limit: 2,
  };
}
