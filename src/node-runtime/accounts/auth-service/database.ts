// The one file that holds every account. It is kept parsed, shared by all who read it, and replaced
// whole by each change.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { journalParts } from '../../common/journal-file.js';
import { createQueueLock } from '../../common/queue-lock.js';
import { refusal } from '../../common/refusal.js';
import { type RememberedFile, rememberFile } from '../../common/remembered-file.js';
import { allBy, firstBy } from './lists.js';
import { plainEmail } from './people.js';
import type {
  AccountDatabase,
  DocumentServiceSession,
  InvitationRecord,
  MembershipEntry,
  OrganizationRecord,
  SessionRecord,
  UserRecord,
} from './records.js';

const LISTS = ['users', 'sessions', 'orgs', 'invites'] as const;

const FILE_NAME = 'wovent-accounts.json';

const ACCOUNTS_GONE = 'Wovent’s node has lost sight of its accounts. Tell whoever runs it.';

const EMPTY: Readonly<AccountDatabase> = { users: [], sessions: [], orgs: [], invites: [] };

const isList = (value: unknown): boolean =>
  Array.isArray(value) && value.every((row) => typeof row === 'object' && row !== null);

/** A damaged file is an error and stays as it is: it holds the only copy of every key. */
function parseAccounts(text: string): Readonly<AccountDatabase> {
  const lists = fieldsOf(JSON.parse(text));
  if (!LISTS.every((name) => name in lists) || !Object.values(lists).every(isList)) {
    throw new Error('The account database is damaged');
  }
  return lists as unknown as AccountDatabase;
}

/** One parsed copy of each file, whoever in this process reads it. */
const files = new Map<string, RememberedFile<Readonly<AccountDatabase>>>();

function accountFile(root: string): RememberedFile<Readonly<AccountDatabase>> {
  const path = join(root, FILE_NAME);
  const known = files.get(path);
  if (known) return known;
  const file = rememberFile(path, parseAccounts);
  files.set(path, file);
  return file;
}

/**
 * The accounts as of the last completed change. Only the account service changes them, so it alone refuses to
 * take a file that has vanished for an empty one. Whoever only reads finds nobody to work for.
 */
export const readAccounts = async (root: string): Promise<Readonly<AccountDatabase>> =>
  (await accountFile(root).read()) ?? EMPTY;

/**
 * The account file for tools that work while no node runs: its exact bytes and the parsed accounts.
 * A missing file is an error.
 */
export async function readAccountFile(root: string) {
  const bytes = await readFile(join(root, FILE_NAME));
  return { name: FILE_NAME, bytes, accounts: parseAccounts(bytes.toString('utf8')) };
}

/** The result of a transaction. Unless `save` is true, its changes are discarded. */
export interface Outcome<Answer> {
  readonly save: boolean;
  readonly answer: Answer;
  readonly afterSave?: () => Promise<void>;
}

export type AccountStore = ReturnType<typeof openAccountStore>;

export function openAccountStore(root: string) {
  const file = accountFile(root);
  const withLock = createQueueLock();
  let wasThere = false;

  /**
   * A file that disappears under a running node is on a disk that has gone, or somebody has moved the folder.
   * Taken for an empty one, it would have the right password called wrong, and the next newcomer begin another.
   */
  async function read(): Promise<Readonly<AccountDatabase>> {
    const accounts = await file.read();
    if (!accounts && wasThere) {
      throw Object.assign(refusal(503, ACCOUNTS_GONE), { path: join(root, FILE_NAME) });
    }
    wasThere = accounts !== null;
    return accounts ?? EMPTY;
  }

  return {
    read,
    /**
     * Runs one change after every earlier one, on a private copy of the database. A change that throws
     * leaves nothing behind.
     */
    guard: <Answer>(
      change: (database: AccountDatabase) => Outcome<Answer> | Promise<Outcome<Answer>>,
    ): Promise<Answer> =>
      withLock('accounts', async () => {
        const before = await read();
        const database = { ...before };
        const { save, answer, afterSave } = await change(database);
        if (save) await file.replace(journalParts(database, before), database);
        await afterSave?.();
        return answer;
      }),
  };
}

export const userById = firstBy<UserRecord>((user) => user.id);
const userByExactEmail = firstBy<UserRecord>((user) => user.email);
const userByPlainEmail = firstBy<UserRecord>((user) => plainEmail(user.email));
/** The user of an address, in whatever form it is given and was registered. */
export const userByEmail = (users: readonly UserRecord[], email: string): UserRecord | undefined =>
  userByExactEmail(users, email) ?? userByPlainEmail(users, plainEmail(email));
export const sessionByHash = firstBy<SessionRecord>((session) => session.hash);
export const invitationByHash = firstBy<InvitationRecord>((invitation) => invitation.hash);
export const documentServiceSessionByHash = firstBy<DocumentServiceSession>(({ hash }) => hash);
export const organizationById = firstBy<OrganizationRecord>((organization) => organization.id);
export const memberByUserId = firstBy<MembershipEntry>((member) => member.userId);
export const organizationsOfUser = allBy<OrganizationRecord>(({ members }) =>
  members.map(({ userId }) => userId),
);
export const childOrganizations = allBy<OrganizationRecord>(({ parentOrganizationId }) =>
  parentOrganizationId ? [parentOrganizationId] : [],
);
