import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { MOST_ALIKE } from '../../node-runtime/accounts/auth-service/lists.js';
import { type Answer, openAccounts, PASSWORD } from '../support/accounts.js';

const LISTS = ['sessions', 'invites', 'hierarchyRequests', 'hierarchyHandoffs'] as const;

test('nobody can make the file of all accounts grow without end', async (t) => {
  const { call, register, createOrganization, file } = openAccounts(t);
  const people = [await register('Ada'), await register('Ben')] as const;

  /** Signs somebody in, and has them invite, link and hand over between organizations of their own. */
  async function useAll({ token, email }: (typeof people)[number]) {
    const [parent, child] = [
      await createOrganization(token, 'Parish'),
      await createOrganization(token, 'Choir'),
    ];
    const [above, below] = [parent, child].map(({ id }) => `/api/orgs/${id}/hierarchy`);
    const link = await call('POST', `${below}/link-requests`, token, {
      parentOrganizationId: parent.id,
    });
    const { id } = link.request as Answer;
    await call('POST', `${above}/link-requests/${String(id)}/accept`, token, {});
    const { handoff } = await call('POST', `${below}/handoffs`, token, {
      toOrganizationId: parent.id,
      kind: 'management-report',
      title: 'Season report',
      summary: 'The choir sang well this season.',
    });
    await call('POST', `${above}/handoffs/${String((handoff as Answer).id)}/accept`, token, {});
    const { code } = await call('POST', `/api/orgs/${parent.id}/invitations`, token);
    const signedIn = await call('POST', '/api/auth/login', undefined, {
      email,
      password: PASSWORD,
    });
    return { code, token: String(signedIn.token) };
  }

  const [ada, ben] = people;
  const old = await useAll(ben);
  await useAll(ada);
  const stored = JSON.parse(readFileSync(file, 'utf8')) as Record<string, Answer[]>;
  for (const name of LISTS) {
    const last = stored[name]?.at(-1);
    assert.ok(last);
    stored[name]?.push(...Array.from({ length: 2 * MOST_ALIKE }, () => last));
  }
  writeFileSync(file, JSON.stringify(stored));

  const latest = await useAll(ada);
  const after = JSON.parse(readFileSync(file, 'utf8')) as Record<string, Answer[]>;
  for (const name of LISTS) {
    const { length } = after[name] ?? [];
    assert.ok(length > MOST_ALIKE && length < MOST_ALIKE + 10, `${name}: ${length}`);
  }
  // What others have stays, and so does what was made last.
  await call('POST', '/api/invitations/redeem', old.token, { code: latest.code });
  await call('POST', '/api/invitations/redeem', latest.token, { code: old.code });
});
