// Opens every change of every workspace once, soon after the start. A single damaged character shuts all
// new devices of an organization out, while its members' own pages, which read that change long ago,
// notice nothing. What the node itself wrote there also shows which of its files there once were.

import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { fieldsOf } from '../../../public/common/fields.js';
import { messageOf } from '../../../public/common/text.js';
import { readAccounts } from '../../accounts/auth-service/database.js';
import { sameSecret } from '../../common/digests.js';
import { organizationKey, roomProof } from '../../common/envelopes.js';
import { namesIn, OWNER_FOLDER, readBytesFile } from '../../common/files.js';
import { openStored } from '../organization-loader/opened-log.js';
import { readRoomFile, roomPath, type WorkspaceRoom } from '../workspace-rooms.js';
import { damagedChange, damageText, wrongKeyText } from './damage.js';
import { ACCOUNTS, findLostWork } from './missing-files.js';

type Report = (line: string) => void;

/** Opens all envelopes; gives the first damaged one's place, counted from 1, or 0. */
function openAll(
  key: Buffer,
  { messages }: WorkspaceRoom,
  see: (operation: unknown) => void,
): number {
  for (const [index, envelope] of messages.entries()) {
    try {
      const operation = openStored(key, envelope);
      // Only the node's own envelopes name no writer. One that a member's device brought back after a
      // restore says nothing about this folder.
      if (envelope.writerIdentityOrigin === undefined) see(operation);
    } catch {
      return index + 1;
    }
  }
  return 0;
}

/** Reports what is damaged, and what is missing, with one line each. */
export async function inspectRooms(root: string, report: Report): Promise<void> {
  const { orgs } = await readAccounts(root);
  let hasOrderedWork = false;
  let hasMissions = false;
  const see = (operation: unknown): void => {
    const { entityType, patch } = fieldsOf(operation);
    if (entityType !== 'ai-worklog') return;
    const { autonomousMissionId, nodeReceipt } = fieldsOf(patch);
    hasOrderedWork ||= nodeReceipt !== undefined;
    hasMissions ||= autonomousMissionId !== undefined;
  };
  for (const { id, secret } of orgs) {
    const path = roomPath(root, id);
    const key = organizationKey(secret);
    try {
      // A bad sector or foreign permissions may keep one file from being read, and not the others.
      const file = await readBytesFile(path);
      if (!file) continue;
      const room = readRoomFile(file);
      const place = key ? openAll(key, room, see) : 1;
      const isKeyNamed = key !== null && sameSecret(room.proof, roomProof(key));
      if (!isKeyNamed && place === 1) report(wrongKeyText(join(root, ACCOUNTS), path));
      else if (!isKeyNamed) report(damageText(path, 'it names another key than its own'));
      else if (place > 0) report(damageText(path, damagedChange(place, room.messages.length)));
    } catch (error) {
      report(damageText(path, messageOf(error)));
    }
    await setImmediate();
  }
  const names = await namesIn(join(root, OWNER_FOLDER));
  for (const line of findLostWork(root, new Set(names), { hasOrderedWork, hasMissions }))
    report(line);
}

/**
 * Inspects the rooms in a thread of its own, since a town's node has a million changes. Returns the
 * function that ends it.
 */
export function startInspection(
  root: string,
  afterMs: number,
  report: Report,
): () => Promise<unknown> {
  let thread: Worker | undefined;
  const timer = setTimeout(() => {
    thread = new Worker(new URL('./inspection-thread.js', import.meta.url), { workerData: root });
    thread.on('message', report);
    thread.on('error', (error) => report(`The workspaces could not be checked: ${error.message}`));
  }, afterMs);
  return async () => {
    clearTimeout(timer);
    await thread?.terminate();
  };
}
