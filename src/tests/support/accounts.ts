// An account service on a folder of its own, with a clock that tests set.

import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import {
  type AuthServiceOptions,
  createAuthService,
} from '../../node-runtime/accounts/auth-service.js';

/** An answer's fields as tests read them. */
export type Answer = Readonly<Record<string, unknown>>;

export const PASSWORD = 'a long enough password';

export const requestOf = (token?: string) => ({
  headers: token === undefined ? {} : { authorization: `Bearer ${token}` },
});

export function openAccounts(t: TestContext, options: AuthServiceOptions = {}) {
  const root = mkdtempSync(join(tmpdir(), 'wovent-accounts-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const clock = { now: Date.UTC(2030, 0, 1) };
  const auth = createAuthService(root, { now: () => clock.now, ...options });

  const call = async (method: string, path: string, token?: string, body?: unknown) =>
    (await auth.handle(
      { method, ...requestOf(token) },
      new URL(`http://node${path}`),
      body,
    )) as Answer;

  /** Registers somebody; the name is also their address. */
  async function register(name: string) {
    const email = `${name.toLowerCase()}@example.org`;
    const body = { email, password: PASSWORD, displayName: `${name} Example` };
    const answer = await call('POST', '/api/auth/register', undefined, body);
    const user = answer.user as { readonly id: string; readonly email: string };
    return { token: String(answer.token), ...user };
  }

  async function createOrganization(token: string, name: string) {
    const answer = await call('POST', '/api/orgs', token, { name });
    return answer.organization as { readonly id: string; readonly secret: string };
  }

  /** Lets somebody join an organization, with the role that its owner then gives them. */
  async function admit(owner: string, organizationId: string, member: string, role = 'editor') {
    const members = `/api/orgs/${organizationId}/members`;
    const { code } = await call('POST', `/api/orgs/${organizationId}/invitations`, owner);
    await call('POST', '/api/invitations/redeem', member, { code });
    const { user } = await call('GET', '/api/auth/me', member);
    const { id } = user as { readonly id: string };
    await call('PATCH', `${members}/${id}`, owner, { role });
  }

  return {
    root,
    file: `${root}/wovent-accounts.json`,
    clock,
    auth,
    call,
    register,
    createOrganization,
    admit,
  };
}

export const refuses = (outcome: Promise<unknown>, status: number, message: string) =>
  assert.rejects(outcome, { status, message });
