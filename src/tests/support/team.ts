// A whole node with one organization whose members are known by name.

import { randomUUID } from 'node:crypto';
import type { TestContext } from 'node:test';
import type {
  CallerRequest,
  VaultPrincipal,
} from '../../node-runtime/accounts/auth-service/principals.js';
import { refusal } from '../../node-runtime/common/refusal.js';
import { fieldsOf } from '../../public/common/fields.js';
import { PASSWORD } from './accounts.js';
import { startTestNode } from './node.js';

export interface Person {
  readonly id: string;
  readonly token: string;
  readonly name: string;
}

/** The first of the names owns the organization. */
export async function startTeam<const Names extends readonly string[]>(
  t: TestContext,
  ...names: Names
) {
  t.mock.method(console, 'error', () => undefined);
  const node = await startTestNode(t);
  const people: Person[] = [];
  let orgId = '';
  for (const name of names) {
    const body = { email: `${people.length}@example.org`, password: PASSWORD, displayName: name };
    const { token, user } = await node.call('POST', '/api/auth/register', '', body);
    const person = { id: String(fieldsOf(user).id), token: String(token), name };
    const [owner] = people;
    if (owner) {
      const { code } = await node.call('POST', `/api/orgs/${orgId}/invitations`, owner.token, {});
      await node.call('POST', '/api/invitations/redeem', person.token, { code });
    } else {
      const { organization } = await node.call('POST', '/api/orgs', person.token, {
        name: 'Rowing club',
      });
      orgId = String(fieldsOf(organization).id);
    }
    people.push(person);
  }
  return { node, orgId, people: people as { readonly [Place in keyof Names]: Person } };
}

/** An organization without a node, for one service alone. A member's token is their id. */
export function madeUpOrganization() {
  const organizationId = randomUUID();
  const members = new Set<string>();
  const principal = (userId: string): VaultPrincipal => ({
    userId,
    organizationId,
    organizationRole: 'editor',
    activeMemberIds: [...members],
  });
  return {
    organizationId,
    members,
    principal,
    join(): string {
      const userId = randomUUID();
      members.add(userId);
      return userId;
    },
    async authorize({ headers }: CallerRequest): Promise<VaultPrincipal> {
      const userId = headers.authorization?.slice('Bearer '.length, 'Bearer '.length + 36) ?? '';
      if (!members.has(userId)) throw refusal(403, 'Organization access denied');
      return principal(userId);
    },
  };
}
