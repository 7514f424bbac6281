import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { plainEmail } from '../../node-runtime/accounts/auth-service/people.js';
import type {
  AccountDatabase,
  UserRecord,
} from '../../node-runtime/accounts/auth-service/records.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { type Answer, openAccounts, PASSWORD, refuses, requestOf } from '../support/accounts.js';

const DAY = 24 * 60 * 60 * 1000;
const SIGN_IN_REQUIRED = 'Registration or sign-in required';

const readDatabase = (file: string) => JSON.parse(readFileSync(file, 'utf8')) as AccountDatabase;

/** Changes the file as another program would. */
function editUser(file: string, email: string, changes: Partial<UserRecord>) {
  const database = readDatabase(file);
  const users = database.users.map((user) =>
    user.email === email ? Object.assign(user, changes) : user,
  );
  writeFileSync(file, JSON.stringify({ ...database, users }));
}

/** A recovery code as whoever runs the node makes it, with the file that the node finds it in. */
function makeChallenge(root: string, { id, email }: Pick<UserRecord, 'id' | 'email'>, at: number) {
  const recoveryCode = 'c'.repeat(43);
  const emailSha256 = sha256Hex(email);
  return {
    recoveryCode,
    path: join(root, 'auth-recovery', `${emailSha256}.json`),
    challenge: {
      schema: 'wovent.email-recovery.v1',
      emailSha256,
      userId: id,
      expiresAt: at,
      codeHash: sha256Hex(recoveryCode),
    },
  };
}

test('people register and sign in, and a session ends after seven days', async (t) => {
  const { call, clock, file, auth } = openAccounts(t);
  const me = (token?: string) => call('GET', '/api/auth/me', token);
  const body = {
    email: '  Ada@Example.ORG ',
    password: PASSWORD,
    displayName: '  Ada   Lovelace ',
    preferredName: '<b>',
  };
  await refuses(me('x'.repeat(43)), 401, SIGN_IN_REQUIRED);
  assert.equal(existsSync(file), false);

  const twice = await Promise.allSettled([
    call('POST', '/api/auth/register', undefined, body),
    call('POST', '/api/auth/register', undefined, body),
  ]);
  assert.deepEqual(twice.map(({ status }) => status).sort(), ['fulfilled', 'rejected']);
  await refuses(call('POST', '/api/auth/register', undefined, body), 409, 'Account already exists');
  if (process.platform !== 'win32') assert.equal(statSync(file).mode & 0o777, 0o600);

  const signIn = (email: string, password: string) =>
    call('POST', '/api/auth/login', undefined, { email, password });
  const { token, user } = await signIn('ADA@example.org', PASSWORD);
  assert.ok(typeof token === 'string');
  assert.deepEqual(
    { ...(user as Answer), id: '' },
    {
      id: '',
      email: 'ada@example.org',
      displayName: 'Ada Lovelace',
      preferredName: 'Ada',
      mustChangePassword: false,
    },
  );
  assert.ok(!readFileSync(file, 'utf8').includes(token));
  await refuses(signIn('ada@example.org', `${PASSWORD} `), 401, 'Invalid credentials');
  await refuses(signIn('nobody@example.org', PASSWORD), 401, 'Invalid credentials');

  assert.deepEqual(await me(token), { user, organizations: [] });
  for (const authorization of [`bearer ${token}`, `Bearer ${token}x`, `Bearer ${token} `, token]) {
    const request = { method: 'GET', headers: { authorization } };
    await refuses(auth.handle(request, new URL('http://node/api/auth/me')), 401, SIGN_IN_REQUIRED);
  }
  clock.now += 7 * DAY - 1;
  await me(token);
  const [{ id } = { id: '' }] = readDatabase(file).users;
  assert.equal(await auth.signedInUserId(requestOf(token)), id);
  clock.now += 1;
  await refuses(me(token), 401, SIGN_IN_REQUIRED);
  assert.equal(await auth.signedInUserId(requestOf(token)), '');

  // Ended sessions don't pile up in the file.
  const next = await signIn('ada@example.org', PASSWORD);
  clock.now += 31 * DAY;
  await signIn('ada@example.org', PASSWORD);
  const hashes = new Set(readDatabase(file).sessions.map(({ hash }) => hash));
  assert.equal(hashes.has(sha256Hex(token)), false);
  assert.equal(hashes.has(sha256Hex(String(next.token))), true);
});

test('registration refuses what is no address, name or password', async (t) => {
  const { call, file } = openAccounts(t);
  const valid = { email: 'ada@example.org', password: PASSWORD, displayName: 'Ada' };
  const faults: readonly object[] = [
    { email: 'ada@example' },
    { email: 'ada@b@example.org' },
    { email: 'ada lovelace@example.org' },
    { email: `${'a'.repeat(243)}@example.org` },
    { email: { toString: 'x' } },
    { password: 'x'.repeat(11) },
    { password: 'x'.repeat(257) },
    { password: Array.from({ length: 12 }, () => 'x') },
    { displayName: 'A' },
    { displayName: 'Ada <b>' },
    { displayName: 'x'.repeat(91) },
  ];
  for (const fault of faults) {
    await refuses(
      call('POST', '/api/auth/register', undefined, { ...valid, ...fault }),
      400,
      'Valid email, name and password of at least 12 characters required',
    );
  }
  assert.equal(existsSync(file), false);
});

test('neither wrong passwords nor changes by the dozen keep others waiting', async (t) => {
  const { call, register } = openAccounts(t);
  const [ada, ben] = [await register('Ada'), await register('Ben')];
  const signIn = (email: string, password: string) =>
    call('POST', '/api/auth/login', undefined, { email, password });
  const rename = (token: string) =>
    call('PATCH', '/api/auth/profile', token, { displayName: 'Robin', preferredName: 'Robin' });
  const sessions: unknown[] = [];
  while (sessions.length <= 20) sessions.push((await signIn(ada.email, PASSWORD)).token);
  const thief = sessions.pop();
  const changePassword = (token: unknown, currentPassword: string) =>
    call('POST', '/api/auth/password', String(token), {
      currentPassword,
      newPassword: `${PASSWORD} 2`,
    });
  for (const [send, sendOnce] of [
    [() => signIn(ada.email, 'a wrong password'), () => signIn(ben.email, PASSWORD)],
    [() => rename(String(sessions.pop())), () => rename(ben.token)],
    // Whoever has stolen her phone doesn't have her password.
    [() => changePassword(thief, 'a wrong password'), () => changePassword(ada.token, PASSWORD)],
    [() => register(`Newcomer${randomUUID()}`), () => changePassword(ben.token, PASSWORD)],
  ] as const) {
    let answered = 0;
    const count = () => {
      answered += 1;
    };
    const others = Array.from({ length: 20 }, () => send().then(count, count));
    await sendOnce();
    assert.ok(answered < others.length / 2, `${answered} others went first`);
    await Promise.all(others);
  }
});

test('a stranger’s burst keeps nobody from signing in or creating an account', async (t) => {
  const { auth, register } = openAccounts(t);
  const { email } = await register('Ada');
  const send = (path: string, body: object, from: object, destroyed = false) =>
    auth.handle(
      { method: 'POST', headers: {}, ...from, socket: { ...from, destroyed } },
      new URL(`http://node/api/auth/${path}`),
      body,
    );
  const throughGateway = (address: string) => ({
    remoteAddress: '127.0.0.1',
    headers: { 'x-forwarded-for': address },
  });
  const cases = [
    {
      path: 'login',
      here: throughGateway('2001:db8:1:3::1'),
      // One network has all of these addresses.
      there: (place: number) => throughGateway(`2001:db8:1:2:${place}::1`),
      own: { email, password: PASSWORD },
      strange: () => ({ email, password: 'a wrong password' }),
    },
    {
      path: 'register',
      here: { remoteAddress: '192.0.2.2' },
      there: () => ({ remoteAddress: '192.0.2.1' }),
      own: { email: 'ben@example.org', password: PASSWORD, displayName: 'Ben' },
      strange: () => ({
        email: `${randomUUID()}@example.org`,
        password: PASSWORD,
        displayName: 'Nobody',
      }),
    },
  ];
  for (const { path, here, there, own, strange } of cases) {
    let answered = 0;
    const burst = Array.from({ length: 20 }, (_, place) =>
      send(path, strange(), there(place))
        .catch(() => undefined)
        .finally(() => {
          answered += 1;
        }),
    );
    await send(path, own, here);
    assert.ok(answered < burst.length / 2, `${path}: ${answered} others went first`);
    await Promise.all(burst);
    await refuses(send(path, strange(), there(0), true), 503, 'Request aborted');
  }
});

test('thousands of wrong passwords from a network lock out nobody there but whom they are tried for', async (t) => {
  const { auth, register } = openAccounts(t);
  const [ada, ben] = [await register('Ada'), await register('Ben')];
  const send = (limit: string, path: string, body: object, token?: string) => {
    const headers = { ...requestOf(token).headers, 'x-password-limit': limit };
    return auth.handle({ method: 'POST', headers }, new URL(`http://node/api/auth/${path}`), body);
  };
  const signIn = ({ email }: { readonly email: string }, limit: string, password = PASSWORD) =>
    send(limit, 'login', { email, password });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  for (let tried = 0; tried < 5; tried += 1) {
    await refuses(signIn(ada, 'REJECTED_DRY_RUN', 'a wrong one'), 401, 'Invalid credentials');
  }
  const tooMany = 'Too many sign-ins from your network at once. Wait five minutes, then try again.';
  const change = { currentPassword: PASSWORD, newPassword: `${PASSWORD} 2` };
  await refuses(signIn(ada, 'REJECTED_DRY_RUN'), 429, tooMany);
  await refuses(send('REJECTED_DRY_RUN', 'password', change, ada.token), 429, tooMany);
  await signIn(ben, 'REJECTED_DRY_RUN');
  await signIn(ada, 'PASSED');
  t.mock.timers.tick(5 * 60_000);
  await signIn(ada, 'REJECTED_DRY_RUN');
});

test('whoever tries passwords for many accounts holds up no sign-in from elsewhere', async (t) => {
  const { auth, register } = openAccounts(t);
  const people = [];
  for (const name of ['Ada', 'Ben', 'Cleo', 'Dan', 'Eve', 'Fay']) people.push(await register(name));
  const finished: string[] = [];
  const signIn = async (limit: string, email = '') => {
    const headers = { 'x-password-limit': limit };
    const url = new URL('http://node/api/auth/login');
    await auth.handle({ method: 'POST', headers }, url, { email, password: PASSWORD });
    finished.push(limit);
  };
  const flood = people.map(({ email }) => signIn('REJECTED_DRY_RUN', email));
  // Also to the account that is the last in the flood's line.
  await signIn('PASSED', people.at(-1)?.email);
  assert.ok(finished.length <= 3, `${finished.length - 1} of the flood came first`);
  await Promise.all(flood);
});

test('a new password signs out everybody else who used the old one', async (t) => {
  const { call, register, file } = openAccounts(t);
  const ada = await register('Ada');
  const credentials = { email: ada.email, password: PASSWORD };
  const other = await call('POST', '/api/auth/login', undefined, credentials);
  const change = (currentPassword: string, newPassword: string) =>
    call('POST', '/api/auth/password', ada.token, { currentPassword, newPassword });

  const short = 'Use a new password of 12–256 characters';
  await refuses(change(PASSWORD, 'short'), 400, short);
  await refuses(change('wrong', `${PASSWORD} 2`), 403, 'Current password incorrect');

  // Somebody with a temporary password can do nothing before they have changed it.
  editUser(file, ada.email, { mustChangePassword: true });
  const { user } = await call('GET', '/api/auth/me', ada.token);
  assert.equal((user as Answer).mustChangePassword, true);
  await refuses(
    call('POST', '/api/orgs', ada.token, { name: 'Choir' }),
    403,
    'Change temporary password before continuing',
  );

  // The old password was checked, but it is no longer the right one when the session would be made.
  const signingIn = call('POST', '/api/auth/login', undefined, credentials);
  const { salt, passwordHash } = readDatabase(file).users[0] as UserRecord;
  await new Promise((resolve) => setTimeout(resolve, 5));
  editUser(file, ada.email, { passwordHash: '00'.repeat(64) });
  await refuses(signingIn, 401, 'Invalid credentials');
  editUser(file, ada.email, { salt, passwordHash });

  await change(PASSWORD, `${PASSWORD} 2`);
  await call('POST', '/api/orgs', ada.token, { name: 'Choir' });
  await refuses(call('GET', '/api/auth/me', String(other.token)), 401, SIGN_IN_REQUIRED);
  await call('POST', '/api/auth/logout', ada.token);
  await refuses(call('GET', '/api/auth/me', ada.token), 401, SIGN_IN_REQUIRED);
});

test('whoever keeps changing somebody’s name doesn’t keep them from signing in', async (t) => {
  const { call, register } = openAccounts(t);
  const { token: thief, ...ada } = await register('Ada');
  const signedIn = new AbortController();
  const signIn = call('POST', '/api/auth/login', undefined, {
    email: ada.email,
    password: PASSWORD,
  }).finally(() => signedIn.abort());
  for (let count = 0; count < 3000 && !signedIn.signal.aborted; count += 1) {
    const names = { displayName: `Ada ${count}`, preferredName: 'Ada' };
    await call('PATCH', '/api/auth/profile', thief, names);
  }
  assert.ok(signedIn.signal.aborted);
  await signIn;
});

test('a recovery code sets a new password once and ends every session', async (t) => {
  const { call, register, root, clock } = openAccounts(t);
  const ada = await register('Ada');
  const { recoveryCode, path, challenge } = makeChallenge(root, ada, clock.now);
  const recover = (newPassword: string, code = recoveryCode) =>
    call('POST', '/api/auth/recover', undefined, {
      email: 'ADA@example.org',
      recoveryCode: code,
      newPassword,
    });
  const invalid = 'Recovery code invalid or expired. Request a new verified email code.';
  await refuses(recover(`${PASSWORD} 2`), 403, invalid);
  mkdirSync(join(root, 'auth-recovery'));
  for (const fault of [{ expiresAt: clock.now - 1 }, { userId: 'x' }, { codeHash: undefined }]) {
    writeFileSync(path, JSON.stringify({ ...challenge, ...fault }));
    await refuses(recover(`${PASSWORD} 2`), 403, invalid);
  }
  writeFileSync(path, JSON.stringify(challenge));
  await refuses(recover(`${PASSWORD} 2`, 'd'.repeat(43)), 403, invalid);
  await refuses(
    recover(PASSWORD),
    400,
    'Choose a new password different from your previous password',
  );
  const twice = await Promise.allSettled([recover(`${PASSWORD} 2`), recover(`${PASSWORD} 3`)]);
  assert.deepEqual(twice.map(({ status }) => status).sort(), ['fulfilled', 'rejected']);
  assert.equal(existsSync(path), false);
  await refuses(call('GET', '/api/auth/me', ada.token), 401, SIGN_IN_REQUIRED);

  // Whoever has read somebody's code can't undo the new password that they chose without it.
  const bo = await register('Bo');
  const unused = makeChallenge(root, bo, clock.now);
  writeFileSync(unused.path, JSON.stringify(unused.challenge));
  const [currentPassword, newPassword] = [PASSWORD, `${PASSWORD} 2`];
  await call('POST', '/api/auth/password', bo.token, { currentPassword, newPassword });
  const { email } = bo;
  const stolen = { email, recoveryCode: unused.recoveryCode, newPassword: `${PASSWORD} 3` };
  await refuses(call('POST', '/api/auth/recover', undefined, stolen), 403, invalid);
});

test('a damaged account file is an error and stays as it is', async (t) => {
  const { auth, call, register, file } = openAccounts(t);
  const ada = await register('Ada');
  const whole = readFileSync(file, 'utf8');
  for (const damaged of ['', whole.slice(0, -1), '{"users":[]}', 'null']) {
    writeFileSync(file, damaged);
    const body = { email: 'bo@example.org', password: PASSWORD, displayName: 'Bo' };
    for (const attempt of [
      () => call('POST', '/api/auth/register', undefined, body),
      () => auth.authorizeAIManager(requestOf(ada.token), ada.id),
    ]) {
      await assert.rejects(attempt(), (error: Error) => !('status' in error));
    }
    assert.equal(readFileSync(file, 'utf8'), damaged);
  }
  writeFileSync(file, whole);
  await call('GET', '/api/auth/me', ada.token);
});

test('invitations bring people into an organization once', async (t) => {
  const { call, register, createOrganization, clock } = openAccounts(t);
  const [ada, bo, cy] = [await register('Ada'), await register('Bo'), await register('Cy')];
  const { id, secret } = await createOrganization(ada.token, 'Choir');
  const redeem = (token: string, code: unknown) =>
    call('POST', '/api/invitations/redeem', token, { code });
  const invite = (body: object) =>
    call('POST', `/api/orgs/${id}/invitations/email`, ada.token, body);
  const spent = 'Invitation invalid, expired or already used';

  const addressed = await invite({ email: ' BO@example.org', role: 'viewer' });
  assert.match(String(addressed.code), /^WVN-[\w-]{43}$/);
  await refuses(
    redeem(cy.token, addressed.code),
    403,
    'This invitation belongs to a different verified email account',
  );
  const joined = await redeem(bo.token, addressed.code);
  const { organization } = joined as { readonly organization: Answer };
  assert.deepEqual([organization.role, organization.secret], ['viewer', secret]);
  await refuses(redeem(bo.token, addressed.code), 400, spent);

  // Whoever is a member already keeps their role, and the code is spent all the same.
  const { code } = await call('POST', `/api/orgs/${id}/invitations`, ada.token);
  const again = await redeem(bo.token, code);
  assert.equal((again.organization as Answer).role, 'viewer');
  await refuses(redeem(cy.token, code), 400, spent);

  await refuses(invite({ email: ada.email }), 409, 'You already belong to this organization');
  await refuses(
    invite({ email: 'dee@example.org', role: 'owner' }),
    400,
    'Valid recipient email and organization role required',
  );
  for (let count = 0; count < 35; count += 1) await invite({ email: `guest${count}@example.org` });
  await refuses(
    invite({ email: 'dee@example.org' }),
    429,
    'Pending invitation limit reached; expire/revoke unused codes first',
  );
  const last = await call('POST', `/api/orgs/${id}/invitations`, ada.token);
  clock.now += DAY;
  await refuses(redeem(cy.token, last.code), 400, spent);
  await invite({ email: 'dee@example.org' });
});

test('a code lets nobody in once its maker may not invite any more or has a new password', async (t) => {
  const { call, register, createOrganization, admit, root, clock } = openAccounts(t);
  const [ada, bo, cy, guest] = await Promise.all(['Ada', 'Bo', 'Cy', 'Guest'].map(register));
  assert.ok(ada && bo && cy && guest);
  const { id } = await createOrganization(ada.token, 'Choir');
  for (const { token } of [bo, cy]) await admit(ada.token, id, token, 'admin');
  const invite = async ({ token }: { readonly token: string }) =>
    (await call('POST', `/api/orgs/${id}/invitations`, token)).code;
  const redeem = (code: unknown) => call('POST', '/api/invitations/redeem', guest.token, { code });
  const codes = [await invite(bo), await invite(cy), await invite(ada)];
  for (let count = 0; count < 35; count += 1) await invite(bo);

  await call('PATCH', `/api/orgs/${id}/members/${bo.id}`, ada.token, { role: 'viewer' });
  const newPassword = `${PASSWORD} 2`;
  await call('POST', '/api/auth/password', cy.token, { currentPassword: PASSWORD, newPassword });
  const { recoveryCode, path, challenge } = makeChallenge(root, ada, clock.now);
  mkdirSync(join(root, 'auth-recovery'));
  writeFileSync(path, JSON.stringify(challenge));
  const { email } = ada;
  await call('POST', '/api/auth/recover', undefined, { email, recoveryCode, newPassword });
  for (const code of codes) {
    await refuses(redeem(code), 400, 'Invitation invalid, expired or already used');
  }

  // Nor do those codes count among the ones that others still wait for.
  const addressed = { email: guest.email };
  const { code } = await call('POST', `/api/orgs/${id}/invitations/email`, cy.token, addressed);
  await redeem(code);
});

test('an invitation is written without converting thousands of earlier ones again', async (t) => {
  const { call, register, createOrganization, file } = openAccounts(t);
  const ada = await register('Ada');
  const { id } = await createOrganization(ada.token, 'Choir');
  const invite = () => call('POST', `/api/orgs/${id}/invitations`, ada.token);
  await invite();
  const database = JSON.parse(readFileSync(file, 'utf8'));
  const invites = Array.from({ length: 3000 }, () => ({ ...database.invites[0], createdBy: 'Bo' }));
  writeFileSync(file, JSON.stringify({ ...database, invites }));
  await invite();

  const lengths: number[] = [];
  const { stringify } = JSON;
  t.mock.method(JSON, 'stringify', (value: unknown) => {
    const text = stringify(value);
    lengths.push(text.length);
    return text;
  });
  await invite();
  t.mock.restoreAll();
  assert.ok(Math.max(...lengths) < 1000, String(lengths));
  assert.equal(JSON.parse(readFileSync(file, 'utf8')).invites.length, 3002);
});

test('an address with letters of other scripts is the same one from every browser', async (t) => {
  // Chromium writes the domain in plain letters, and Firefox leaves it as it was typed.
  for (const [there, here] of [
    ['ann@müller.de', 'ann@xn--mller-kva.de'],
    ['ann@xn--80a1acny.xn--p1ai', 'ann@почта.рф'],
  ]) {
    const { call, register, createOrganization, root, clock } = openAccounts(t);
    const ada = await register('Ada');
    const { id } = await createOrganization(ada.token, 'Choir');
    const person = { password: PASSWORD, displayName: 'Ann Lee' };
    await call('POST', '/api/auth/register', undefined, { ...person, email: there });
    const again = call('POST', '/api/auth/register', undefined, { ...person, email: here });
    await refuses(again, 409, 'Account already exists');
    const { token } = await call('POST', '/api/auth/login', undefined, { ...person, email: here });

    const invitations = `/api/orgs/${id}/invitations/email`;
    const { code } = await call('POST', invitations, ada.token, { email: here });
    await call('POST', '/api/invitations/redeem', String(token), { code });

    const { user } = (await call('GET', '/api/auth/me', String(token))) as { user: UserRecord };
    const { recoveryCode, path, challenge } = makeChallenge(root, user, clock.now);
    mkdirSync(join(root, 'auth-recovery'));
    writeFileSync(path, JSON.stringify(challenge));
    const newPassword = `${PASSWORD} 2`;
    await call('POST', '/api/auth/recover', undefined, { email: here, recoveryCode, newPassword });
  }
});

test('an endless address is not brought into its one form, which would take seconds', () => {
  const endless = `ann@${'ü'.repeat(300)}.de`;
  assert.equal(plainEmail(endless), endless);
});

test('an address that only resembles somebody’s opens none of their invitations', async (t) => {
  const { call, register, createOrganization } = openAccounts(t);
  const ada = await register('Ada');
  const { id } = await createOrganization(ada.token, 'Choir');
  const signUp = (email: string) =>
    call('POST', '/api/auth/register', undefined, {
      email,
      password: PASSWORD,
      displayName: 'Ann Lee',
    });
  const invitations = `/api/orgs/${id}/invitations/email`;
  const { code } = await call('POST', invitations, ada.token, { email: 'ann@example.org' });
  for (const email of ['ann@example.org/x', 'ann@example.org?', 'ann@ex%61mple.org']) {
    const { token } = await signUp(email);
    await refuses(
      call('POST', '/api/invitations/redeem', String(token), { code }),
      403,
      'This invitation belongs to a different verified email account',
    );
  }
  // A browser leaves out what nobody sees, so this address is Ann's own.
  const ann = await signUp('ann@exam\u00adple.org');
  await refuses(signUp('ann@example.org'), 409, 'Account already exists');
  await call('POST', '/api/invitations/redeem', String(ann.token), { code });
});

test('only the owner changes members, and a refused change leaves no trace', async (t) => {
  const { call, register, createOrganization, admit, file } = openAccounts(t);
  const [ada, bo] = [await register('Ada'), await register('Bo')];
  const { id } = await createOrganization(ada.token, 'Choir');
  await admit(ada.token, id, bo.token, 'admin');
  const member = (userId: string) => `/api/orgs/${id}/members/${userId}`;
  const patch = (userId: string, body: object, token = ada.token) =>
    call('PATCH', member(userId), token, body);

  const before = readFileSync(file, 'utf8');
  const cases: readonly (readonly [() => Promise<unknown>, number, string])[] = [
    [() => patch(bo.id, { role: 'viewer' }, bo.token), 403, 'Organization access denied'],
    [() => patch(bo.id, {}), 400, 'Specify a membership update'],
    [() => patch(bo.id, { role: null }), 400, 'Invalid role'],
    [() => patch(bo.id, { role: 'owner' }), 400, 'Invalid role'],
    [
      () => patch(bo.id, { role: 'viewer', positionTitle: '<b>' }),
      400,
      'Invalid organization designation',
    ],
    [() => patch(ada.id, { role: 'editor' }), 403, "Organization owner's access cannot be changed"],
    [() => patch(id, { role: 'editor' }), 403, 'Unknown organization membership'],
    [() => call('DELETE', member(ada.id), ada.token), 403, 'Cannot remove organization owner'],
    [() => call('GET', '/api/orgs/nowhere', ada.token), 404, 'Unknown account endpoint'],
    [() => call('GET', '/api/orgs/nowhere'), 401, SIGN_IN_REQUIRED],
  ];
  for (const [attempt, status, message] of cases) await refuses(attempt(), status, message);
  await assert.rejects(call('DELETE', member(bo.id), ada.token), { status: 409 });
  assert.equal(readFileSync(file, 'utf8'), before);

  await patch(ada.id, { positionTitle: ' Choir  lead ' });
  await patch(bo.id, { role: 'viewer' });
  const { members } = await call('GET', `/api/orgs/${id}/members`, bo.token);
  assert.deepEqual(members, [
    {
      id: ada.id,
      role: 'owner',
      displayName: 'Ada Example',
      preferredName: 'Ada',
      positionTitle: 'Choir lead',
    },
    {
      id: bo.id,
      role: 'viewer',
      displayName: 'Bo Example',
      preferredName: 'Bo',
      positionTitle: '',
    },
  ]);
});

test('a long organization name is cut at a whole character', async (t) => {
  const { call, register } = openAccounts(t);
  const ada = await register('Ada');
  const create = (name: string) => call('POST', '/api/orgs', ada.token, { name });
  const { organization } = await create(` ${'x'.repeat(99)}\u{1f3b6}\u{1f3b6}`);
  assert.equal((organization as Answer).name, 'x'.repeat(99));
  const other = await create('x'.repeat(150));
  assert.equal((other.organization as Answer).name, 'x'.repeat(100));
  await refuses(create('ab'), 400, 'Invalid organization setup');
});

test('older organization records get an epoch and a manager id', async (t) => {
  const { call, register, createOrganization, file } = openAccounts(t);
  const ada = await register('Ada');
  await createOrganization(ada.token, 'Choir');
  const database = JSON.parse(readFileSync(file, 'utf8'));
  const id = '11111111-2222-4333-8444-555555555555';
  const { keyEpoch, veskManagerInstanceId, ...old } = database.orgs[0];
  assert.equal(keyEpoch, 1);
  assert.ok(veskManagerInstanceId);
  writeFileSync(file, JSON.stringify({ ...database, orgs: [{ ...old, id }] }));
  const { organizations } = await call('GET', '/api/auth/me', ada.token);
  const [shown] = organizations as readonly Answer[];
  const h = sha256Hex(`wovent-vesk-manager-instance-v1:${id}`);
  assert.equal(shown?.keyEpoch, 1);
  assert.equal(
    shown?.veskManagerInstanceId,
    `${h.slice(0, 8)}-${h.slice(8, 12)}-5${h.slice(13, 16)}-a${h.slice(17, 20)}-${h.slice(20, 32)}`,
  );
});
