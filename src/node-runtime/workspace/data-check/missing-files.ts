// A store without its file begins anew, as it must on a new node. But when other files show that there
// was one, something has gone wrong, and what people write from then on stands in the way of mending it.
//
// Only what comes after the missing file counts as proof. So a new folder, a first start that was cut
// short and an organization that never used a store are no reason for a word. An organization gets its
// workspace when it is founded, before anybody can upload a document there or write a message.

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isUuid } from '../../../public/common/identifiers.js';
import { messageOf } from '../../../public/common/text.js';
import { readAccounts } from '../../accounts/auth-service/database.js';
import { namesIn, OWNER_FOLDER } from '../../common/files.js';
import { DELEGATION_BACKUP, roomPath, WORKLOG_BACKUP } from '../workspace-rooms.js';

export const ACCOUNTS = 'wovent-accounts.json';
const NODE_KEY = 'software-node-ed25519-private.pem';
const PERMISSIONS = 'node-enrollments-and-audit.json';
const MISSIONS = 'telk-graph.sqlite';
const VAULT = 'wovent-private-vault-v1';
const VAULT_KEY = 'host-master.key';
/** Nobody can order such work from an employee without a permission. */
const MISSION_JOURNAL = 'autonomous-workforce.json';
const ORDERED_WORK = ['supervised-queue.json', MISSION_JOURNAL];

const ROOM_NAME = /^([\da-f-]{36})\.json(.*)$/;

const advice = 'Stop Wovent and put that file back from a backup before anybody writes.';

const missing = (path: string, consequence: string): string =>
  `Missing: ${path}. ${consequence} ${advice}`;

/** The organizations that have something in a store, by the names in its folder. */
async function organizationsIn(
  folder: string,
  isProof: (name: string) => boolean,
): Promise<string[]> {
  const ids = (await namesIn(folder)).filter(isUuid);
  const proven = ids.map(async (id) => (await namesIn(join(folder, id))).some(isProof));
  const found = await Promise.all(proven);
  return ids.filter((_, index) => found[index]);
}

async function findLostAccounts(root: string, rooms: readonly string[], traces: boolean) {
  const path = join(root, ACCOUNTS);
  if (!(await namesIn(root)).includes(ACCOUNTS)) {
    const consequence =
      'All accounts, and the keys of all organizations, begin anew, so nobody can sign in or open what is here.';
    return traces ? [missing(path, consequence)] : [];
  }
  // Once somebody has registered, the file is there again, and younger than what it doesn't know.
  const accounts = await readAccounts(root).catch((error: unknown) => messageOf(error));
  if (typeof accounts === 'string') {
    return [`Damaged: ${path}: ${accounts}. Nobody can sign in. ${advice}`];
  }
  const { users, orgs } = accounts;
  const known = new Set(orgs.map(({ id }) => id));
  const begun = Math.min(...users.map(({ created }) => created));
  const unknown = rooms.filter((id) => !known.has(id));
  const written = await Promise.all(
    unknown.map(async (id) => (await stat(roomPath(root, id))).mtimeMs),
  );
  return written.some((time) => time < begun)
    ? [
        `Replaced: ${path} is younger than the workspaces in this folder and lacks their organizations and keys. ${advice}`,
      ]
    : [];
}

/**
 * The node's own files that are missing, by the names in its folder and the work that there has been.
 * Mission and queue need a permission, and a permission needs the node's key.
 */
export function findLostWork(
  root: string,
  names: ReadonlySet<string>,
  {
    hasOrderedWork,
    hasMissions,
  }: { readonly hasOrderedWork: boolean; readonly hasMissions: boolean },
): string[] {
  const has = (name: string): boolean => names.has(name);
  const lose = (name: string, consequence: string): string =>
    missing(join(root, OWNER_FOLDER, name), consequence);
  const hadPermissions = hasOrderedWork || hasMissions || ORDERED_WORK.some(has);
  const lost: string[] = [];
  if (hadPermissions && !has(PERMISSIONS)) {
    const consequence =
      'The permissions of the AI employees, and the list of their work, begin anew.';
    lost.push(lose(PERMISSIONS, consequence));
  }
  if ((hadPermissions || has(PERMISSIONS)) && !has(NODE_KEY)) {
    const consequence =
      'The node makes a new key. AI employees lose their permissions, and earlier receipts can’t be checked.';
    lost.push(lose(NODE_KEY, consequence));
  }
  // Missions that members ordered one by one are in a journal of their own.
  const hadGraph = has(`${MISSIONS}-wal`) || (hasMissions && !has(MISSION_JOURNAL));
  if (hadGraph && !has(MISSIONS)) {
    lost.push(lose(MISSIONS, 'The missions of the AI employees begin anew.'));
  }
  return lost;
}

/** One line for each file that has been lost, for whoever runs the node. */
export async function findMissingFiles(root: string): Promise<readonly string[]> {
  const names = await namesIn(root);
  const matches = names.flatMap((name) => {
    const [, id = '', ending = ''] = ROOM_NAME.exec(name) ?? [];
    return isUuid(id) ? [{ id, ending }] : [];
  });
  const rooms = matches.filter(({ ending }) => ending === '').map(({ id }) => id);
  const replacedRooms = matches
    .filter(({ ending }) =>
      [WORKLOG_BACKUP, DELEGATION_BACKUP].some((one) => ending.startsWith(one)),
    )
    .map(({ id }) => id);

  const documents = join(root, 'documents');
  const isDocument = (name: string): boolean => name.endsWith('.wvn');
  const withDocuments = await organizationsIn(documents, isDocument);
  const withIndex = new Set(await organizationsIn(documents, (name) => name === 'index.json'));
  const withMessages = (await namesIn(join(root, 'member-messenger-v1'))).flatMap((name) =>
    isUuid(name.slice(0, -'.json'.length)) ? [name.slice(0, -'.json'.length)] : [],
  );
  const withRecords = await organizationsIn(join(root, VAULT), (name) => name.endsWith('.json'));
  const used = new Set([...replacedRooms, ...withDocuments, ...withMessages, ...withRecords]);

  const lost = await findLostAccounts(root, rooms, rooms.length > 0 || used.size > 0);
  for (const id of [...used].filter((each) => !rooms.includes(each))) {
    const consequence =
      'The workspace of an organization begins anew, without its tasks, events and notes.';
    lost.push(missing(roomPath(root, id), consequence));
  }
  for (const id of withDocuments.filter((each) => !withIndex.has(each))) {
    const consequence =
      'An organization’s list of documents begins anew, and its documents can’t be found.';
    lost.push(missing(join(documents, id, 'index.json'), consequence));
  }
  if (withRecords.length > 0 && !(await namesIn(join(root, VAULT))).includes(VAULT_KEY)) {
    lost.push(missing(join(root, VAULT, VAULT_KEY), 'No protected record can be opened.'));
  }
  const own = new Set(await namesIn(join(root, OWNER_FOLDER)));
  return [...lost, ...findLostWork(root, own, { hasOrderedWork: false, hasMissions: false })];
}
