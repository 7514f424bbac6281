import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import type { AccountDatabase } from '../../node-runtime/accounts/auth-service/records.js';
import { requireSharedSafeClassification } from '../../node-runtime/documents/record-policy.js';
import { openAccounts, refuses, requestOf } from '../support/accounts.js';

const UNKNOWN = '00000000-0000-4000-8000-000000000000';
const DENIED = 'Organization access denied';
const SIGN_IN_REQUIRED = 'Registration or sign-in required';

/** A choir with a member of each role, and somebody who is none. */
async function openChoir(t: TestContext) {
  const accounts = openAccounts(t);
  const { register, createOrganization, admit } = accounts;
  const [owner, admin, editor, viewer, stranger] = await Promise.all(
    ['Ola', 'Adi', 'Edi', 'Vio', 'Sam'].map(register),
  );
  assert.ok(owner && admin && editor && viewer && stranger);
  const choir = await createOrganization(owner.token, 'Choir');
  await admit(owner.token, choir.id, admin.token, 'admin');
  await admit(owner.token, choir.id, editor.token, 'editor');
  await admit(owner.token, choir.id, viewer.token, 'viewer');
  return { ...accounts, owner, admin, editor, viewer, stranger, choir };
}

test('each service learns who a member is, and refuses whoever may not', async (t) => {
  const { auth, call, owner, admin, editor, viewer, stranger, choir, file } = await openChoir(t);
  const { id } = choir;

  assert.deepEqual(await auth.authorizeWorkspace(requestOf(viewer.token), id), {
    userId: viewer.id,
    organizationId: id,
    organizationRole: 'viewer',
  });
  assert.ok(await auth.authorizeWorkspace(requestOf(editor.token), id, true));
  await refuses(auth.authorizeWorkspace(requestOf(viewer.token), id, true), 403, DENIED);
  await refuses(auth.authorizeWorkspace(requestOf(stranger.token), id), 403, DENIED);
  await refuses(auth.authorizeWorkspace(requestOf(), id), 401, SIGN_IN_REQUIRED);
  const unregistered = 'Registered organization required';
  await refuses(auth.authorizeWorkspace(requestOf(), UNKNOWN), 403, unregistered);

  assert.deepEqual(await auth.authorizeAIManager(requestOf(viewer.token), id), {
    userId: viewer.id,
    displayName: 'Vio Example',
    preferredName: 'Vio',
    organizationId: id,
    organizationName: 'Choir',
    organizationRole: 'viewer',
    positionTitle: '',
  });
  const { activeMemberIds } = await auth.authorizePrivateVault(requestOf(viewer.token), id);
  assert.deepEqual(activeMemberIds, [owner.id, admin.id, editor.id, viewer.id]);

  assert.equal((await auth.currentAIPrincipal(id, admin.id)).organizationRole, 'admin');
  await refuses(auth.currentAIPrincipal(id, editor.id), 403, DENIED);
  await refuses(
    auth.currentAIPrincipal(id, UNKNOWN),
    403,
    'Scheduled VESK requester is no longer registered',
  );

  const key = Buffer.from(choir.secret, 'base64url');
  assert.deepEqual(await auth.currentWorkspaceEncryptionSecret(id, editor.id), key);
  assert.deepEqual(await auth.currentProviderEncryptionSecret(id, viewer.id), key);
  await refuses(auth.currentWorkspaceEncryptionSecret(id, viewer.id), 403, DENIED);

  // A changed role counts from the next call on, and so does a change by another program.
  const path = `/api/orgs/${id}/members/${editor.id}`;
  await call('PATCH', path, owner.token, { role: 'viewer' });
  await refuses(auth.authorizeWorkspace(requestOf(editor.token), id, true), 403, DENIED);
  const database = JSON.parse(readFileSync(file, 'utf8')) as AccountDatabase;
  const [organization] = database.orgs;
  const users = database.users.map((user) => ({
    ...user,
    mustChangePassword: user.id === owner.id,
  }));
  const orgs = [{ ...organization, secret: 'short' }];
  writeFileSync(file, JSON.stringify({ ...database, users, orgs }));
  const invalid = 'Organization key invalid';
  await refuses(auth.currentWorkspaceEncryptionSecret(id, admin.id), 503, invalid);
  await refuses(
    auth.authorizePrivateVault(requestOf(owner.token), id),
    403,
    'Change your initial password first',
  );
});

test('a session that runs out during a meeting doesn’t end it, but a sign-out does', async (t) => {
  const { auth, call, clock, viewer, choir } = await openChoir(t);
  const joined = () => auth.authorizeMeeting(requestOf(viewer.token), choir.id);
  clock.now += 7 * 24 * 3_600_000;
  const refused = auth.authorizePrivateVault(requestOf(viewer.token), choir.id);
  await refuses(refused, 401, SIGN_IN_REQUIRED);
  assert.equal((await joined()).userId, viewer.id);
  clock.now += 12 * 3_600_000;
  await refuses(joined(), 401, SIGN_IN_REQUIRED);
  clock.now -= 24 * 3_600_000;
  await call('POST', '/api/auth/logout', viewer.token, {});
  await refuses(joined(), 401, SIGN_IN_REQUIRED);
});

test('a document-service token opens one organization’s documents for two minutes', async (t) => {
  const { auth, call, clock, owner, admin, editor, choir } = await openChoir(t);
  const { id } = choir;
  const order = { organizationId: id, actorUserId: admin.id, employeeId: UNKNOWN } as const;
  const issue = (changes: object = {}) =>
    auth.issueDocumentServiceToken({ ...order, scope: 'document.draft', ...changes });

  const drafting = requestOf(await issue());
  const verifying = requestOf(await issue({ scope: 'document.verify' }));
  assert.deepEqual(await auth.authorizeDocumentService(drafting, id, true), {
    ...order,
    documentServiceScope: 'document.draft',
    organizationId: id,
  });
  assert.ok(await auth.authorizeDocumentService(verifying, id));
  await refuses(
    auth.authorizeDocumentService(verifying, id, true),
    403,
    'Scoped document service access denied',
  );
  // For every other service, the token is no session.
  await refuses(auth.authorizeWorkspace(drafting, id), 401, SIGN_IN_REQUIRED);
  const other = (await call('POST', '/api/orgs', owner.token, { name: 'Band' })).organization;
  const { id: otherId } = other as { readonly id: string };
  await refuses(auth.authorizeDocumentService(drafting, otherId), 401, SIGN_IN_REQUIRED);
  assert.equal(await auth.authorizeDocumentService(requestOf(editor.token), id, true), null);

  await refuses(issue({ actorUserId: editor.id }), 403, DENIED);
  await refuses(issue({ scope: 'all' }), 400, 'Invalid document service capability');
  for (let count = 2; count < 80; count += 1) await issue();
  await refuses(issue(), 429, 'Document service token capacity reached');
  clock.now += 120_000;
  await refuses(auth.authorizeDocumentService(drafting, id), 401, SIGN_IN_REQUIRED);

  const last = requestOf(await issue());
  const path = `/api/orgs/${id}/members/${admin.id}`;
  await call('PATCH', path, owner.token, { role: 'editor' });
  await refuses(auth.authorizeDocumentService(last, id), 403, DENIED);
});

test('only a node in legacy test mode lets unregistered organizations pass', async (t) => {
  const { auth, register, createOrganization } = openAccounts(t, {
    environment: { WOVENT_LEGACY_TEST_ONLY: '1' },
  });
  const ada = await register('Ada');
  const { id } = await createOrganization(ada.token, 'Choir');
  assert.equal(await auth.authorizeWorkspace(requestOf(), UNKNOWN, true), null);
  await refuses(auth.authorizeWorkspace(requestOf(), id), 401, SIGN_IN_REQUIRED);
});

test('only general documents may lie under the shared key', () => {
  assert.equal(requireSharedSafeClassification(' General '), 'general');
  assert.throws(() => requireSharedSafeClassification('beneficial-owner'), { status: 403 });
  assert.throws(() => requireSharedSafeClassification(undefined), { status: 400 });
});
