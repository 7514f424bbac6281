// Registration, sign-in, recovery and new passwords.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { type Fields, fieldsOf } from '../../../public/common/fields.js';
import { isKeyText } from '../../../public/common/identifiers.js';
import { sameSecret, sha256Hex } from '../../common/digests.js';
import { readJsonFile, removeFile } from '../../common/files.js';
import { refusal } from '../../common/refusal.js';
import { type AccountStore, userByEmail } from './database.js';
import { changeRow } from './lists.js';
import { hashPassword, isNewPassword, limitTries, matchesPassword } from './passwords.js';
import { cleanEmail, cleanPerson, emailOk, firstWord, givenText, validPerson } from './people.js';
import type { CallerRequest } from './principals.js';
import type { AccountDatabase, UserRecord } from './records.js';
import { authenticate, issueSession, presentedHash, type Sources } from './sessions.js';
import { publicUser } from './views.js';

const invalidCredentials = () => refusal(401, 'Invalid credentials');

/** A change of one user that needs a password hashed first. */
interface HashedChange<Hashed, Answer> {
  /** Finds the user and checks everything that can be checked at once. */
  find(database: Readonly<AccountDatabase>): UserRecord | Promise<UserRecord>;
  hash(user: UserRecord): Promise<Hashed>;
  apply(database: AccountDatabase, user: UserRecord, hashed: Hashed): Answer;
  readonly afterSave?: (user: UserRecord) => Promise<void>;
}

/**
 * Ends all that somebody else may have got with the old password: sessions, and codes with which strangers
 * could still join.
 */
function replacePassword(
  database: AccountDatabase,
  user: UserRecord,
  changes: Partial<UserRecord>,
  keptSession: string | null = null,
): void {
  database.users = changeRow(database.users, user, { ...changes, mustChangePassword: false });
  database.sessions = database.sessions.filter(
    ({ userId, hash }) => userId !== user.id || hash === keptSession,
  );
  database.invites = database.invites.filter(
    ({ createdBy, used }) => createdBy !== user.id || used,
  );
}

export function createCredentials(root: string, accounts: AccountStore, from: Sources) {
  const challengePath = ({ email }: Pick<UserRecord, 'email'>): string =>
    join(root, 'auth-recovery', `${sha256Hex(email)}.json`);

  /**
   * Hashing takes long, so it happens while others use the accounts. If the password changed meanwhile,
   * what was checked no longer holds, and all of it is done again. Nothing else counts: by changing their
   * name without a pause, whoever has somebody's phone could keep them from signing in for good.
   */
  async function change<Hashed, Answer>(order: HashedChange<Hashed, Answer>): Promise<Answer> {
    for (;;) {
      const user = await order.find(await accounts.read());
      const hashed = await order.hash(user);
      const done = await accounts.guard(async (database) => {
        const current = await order.find(database);
        if (current.passwordHash !== user.passwordHash) return { save: false, answer: null };
        const answer = { value: order.apply(database, current, hashed) };
        return { save: true, answer, afterSave: async () => order.afterSave?.(current) };
      });
      if (done) return done.value;
    }
  }

  async function register(request: CallerRequest, body: Fields) {
    const email = cleanEmail(body.email);
    const displayName = cleanPerson(body.displayName);
    const { password } = body;
    if (!emailOk(email) || !isNewPassword(password) || !validPerson(displayName)) {
      throw refusal(400, 'Valid email, name and password of at least 12 characters required');
    }
    const refuseTaken = ({ users }: Readonly<AccountDatabase>): void => {
      if (userByEmail(users, email)) throw refusal(409, 'Account already exists');
    };
    refuseTaken(await accounts.read());
    const hashed = await hashPassword(password, { request });
    const preferredName = cleanPerson(body.preferredName);
    return accounts.guard((database) => {
      refuseTaken(database);
      const user: UserRecord = {
        id: randomUUID(),
        email,
        displayName,
        preferredName: validPerson(preferredName) ? preferredName : firstWord(displayName),
        ...hashed,
        created: from.now(),
      };
      database.users = [...database.users, user];
      return { save: true, answer: issueSession(database, user, from) };
    });
  }

  function signIn(request: CallerRequest, body: Fields) {
    const email = cleanEmail(body.email);
    return change({
      find({ users }) {
        const user = userByEmail(users, email);
        if (!user) throw invalidCredentials();
        return user;
      },
      async hash(user) {
        limitTries(request, user);
        if (!(await matchesPassword(givenText(body.password), user, request)))
          throw invalidCredentials();
      },
      apply: (database, user) => issueSession(database, user, from),
    });
  }

  function recover(body: Fields): Promise<unknown> {
    const email = cleanEmail(body.email);
    const code = givenText(body.recoveryCode).trim();
    const { newPassword } = body;
    if (!emailOk(email) || !isKeyText(code) || !isNewPassword(newPassword)) {
      throw refusal(400, 'Valid recovery code, email and new 12+ character password required');
    }
    return change({
      async find({ users }) {
        // The browser may write the address in another form than the one under which it is registered.
        const user = userByEmail(users, email);
        const challenge = fieldsOf(await readJsonFile(challengePath(user ?? { email })));
        const valid =
          user &&
          challenge.schema === 'wovent.email-recovery.v1' &&
          challenge.emailSha256 === sha256Hex(user.email) &&
          challenge.userId === user.id &&
          typeof challenge.expiresAt === 'number' &&
          challenge.expiresAt >= from.now() &&
          sameSecret(challenge.codeHash, sha256Hex(code));
        if (!valid) {
          throw refusal(
            403,
            'Recovery code invalid or expired. Request a new verified email code.',
          );
        }
        return user;
      },
      async hash(user) {
        if (await matchesPassword(newPassword, user)) {
          throw refusal(400, 'Choose a new password different from your previous password');
        }
        return hashPassword(newPassword, { formerSalt: user.salt });
      },
      apply(database, user, hashed) {
        replacePassword(database, user, { ...hashed, passwordUpdated: from.now() });
        return {
          ok: true,
          recovered: true,
          message:
            'Password changed. Sign in with the new password to access your existing organizations.',
        };
      },
      afterSave: (user) => removeFile(challengePath(user)),
    });
  }

  async function changePassword(request: CallerRequest, body: Fields): Promise<unknown> {
    const { newPassword } = body;
    if (!isNewPassword(newPassword)) throw refusal(400, 'Use a new password of 12–256 characters');
    return change({
      find: (database) => authenticate(database, request, from.now()),
      async hash(user) {
        limitTries(request, user);
        const { headers } = request;
        if (!(await matchesPassword(givenText(body.currentPassword), user, { headers }))) {
          throw refusal(403, 'Current password incorrect');
        }
        return hashPassword(newPassword, { formerSalt: user.salt });
      },
      apply(database, user, hashed) {
        replacePassword(database, user, hashed, presentedHash(request));
        return { ok: true, user: publicUser({ ...user, mustChangePassword: false }) };
      },
      // Somebody else may have read a recovery code that its owner didn't need in the end.
      afterSave: (user) => removeFile(challengePath(user)),
    });
  }

  return { register, signIn, recover, changePassword };
}
