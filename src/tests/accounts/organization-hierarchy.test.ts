import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import type {
  AccountDatabase,
  OrganizationRecord,
} from '../../node-runtime/accounts/auth-service/records.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { type Answer, openAccounts } from '../support/accounts.js';

const EMPLOYEE = '00000000-0000-4000-8000-000000000000';
const SUMMARY = 'The choir sang well this season and needs new scores.';

const hierarchy = (id: string, part = '') => `/api/orgs/${id}/hierarchy${part}`;

function openHierarchy(t: TestContext) {
  const accounts = openAccounts(t);
  const { call } = accounts;
  const ask = async (child: string, childOwner: string, parentOrganizationId: string) => {
    const path = hierarchy(child, '/link-requests');
    const answer = await call('POST', path, childOwner, { parentOrganizationId });
    return (answer.request as { readonly id: string }).id;
  };

  const link = async (child: string, childOwner: string, parent: string, parentOwner: string) => {
    const request = await ask(child, childOwner, parent);
    return call('POST', hierarchy(parent, `/link-requests/${request}/accept`), parentOwner, {});
  };

  const offer = async (from: string, owner: string, toOrganizationId: string, body = {}) => {
    const answer = await call('POST', hierarchy(from, '/handoffs'), owner, {
      toOrganizationId,
      kind: 'management-report',
      title: 'Season report',
      summary: SUMMARY,
      ...body,
    });
    return answer.handoff as Answer & { readonly id: string };
  };

  const decide = (id: string, owner: string, handoff: string, decision: string) =>
    call('POST', hierarchy(id, `/handoffs/${handoff}/${decision}`), owner, {});

  return { ...accounts, ask, link, offer, decide };
}

const refusesLink = (outcome: Promise<unknown>, status: number, message: string) =>
  assert.rejects(outcome, { status, message: `WOVENT_HIERARCHY: ${message}` });

test('two owners link their organizations, and either one unlinks them', async (t) => {
  const accounts = openHierarchy(t);
  const { auth, register, createOrganization, admit, call, ask, link } = accounts;
  const { offer, decide } = accounts;
  const [ada, bo, cy] = [await register('Ada'), await register('Bo'), await register('Cy')];
  const parent = (await createOrganization(ada.token, 'Parish')).id;
  const child = (await createOrganization(bo.token, 'Choir')).id;
  const sibling = (await createOrganization(cy.token, 'Band')).id;
  await admit(ada.token, parent, cy.token, 'admin');

  const request = await ask(child, bo.token, parent);
  // Neither side belongs to the other, so the answer names both, and who asked.
  const asked = [{ id: request, from: 'Choir', to: 'Parish', by: 'Bo Example' }];
  for (const [id, token] of [
    [parent, ada.token],
    [parent, cy.token],
    [child, bo.token],
  ] as const) {
    assert.deepEqual((await call('GET', hierarchy(id), token)).exchanges, asked);
  }
  const accept = hierarchy(parent, `/link-requests/${request}/accept`);
  await refusesLink(
    ask(child, bo.token, parent),
    409,
    'One pending parent request per organization',
  );
  await refusesLink(ask(child, bo.token, child), 400, 'An organization cannot parent itself');
  await refusesLink(call('POST', accept, cy.token), 403, 'Current organization owner required');
  await call('POST', accept, ada.token);
  await refusesLink(ask(child, bo.token, parent), 409, 'This organization is already linked');
  await refusesLink(ask(parent, ada.token, child), 409, 'Organization link would create a cycle');
  await link(sibling, cy.token, parent, ada.token);

  // The siblings' owners agree on a role's move; it holds while their organizations are related.
  const handoff = await offer(child, bo.token, sibling, {
    kind: 'role-transfer',
    sourceEmployeeId: EMPLOYEE,
  });
  const proof = { organizationId: sibling, requesterUserId: cy.id, handoffId: handoff.id };
  const unapproved = { status: 403, message: 'Accepted role-transfer handoff required' };
  await assert.rejects(auth.verifyApprovedRoleHandoff(proof), unapproved);
  await refusesLink(
    decide(child, bo.token, handoff.id, 'accept'),
    403,
    'Recipient organization owner must accept',
  );
  await decide(sibling, cy.token, handoff.id, 'accept');
  assert.deepEqual(await auth.verifyApprovedRoleHandoff(proof), {
    handoffId: handoff.id,
    fromOrganizationId: child,
    toOrganizationId: sibling,
    sourceEmployeeId: EMPLOYEE,
    sourceReceiptSha256: null,
  });

  // Every member sees the linked organizations, but only owners and admins see what waits for a
  // decision.
  const upward = await offer(child, bo.token, parent);
  const branch = await call('GET', hierarchy(parent), cy.token);
  assert.deepEqual(branch, await call('GET', hierarchy(parent, '/tree'), cy.token));
  const children = branch.children as readonly Answer[];
  assert.deepEqual(
    children.map(({ id, depth }) => [id, depth]),
    [
      [child, 1],
      [sibling, 1],
    ],
  );
  assert.deepEqual(branch.handoffs, [upward]);
  await call('PATCH', `/api/orgs/${parent}/members/${cy.id}`, ada.token, { role: 'viewer' });
  const { handoffs, exchanges } = await call('GET', hierarchy(parent), cy.token);
  assert.deepEqual([handoffs, exchanges], [[], []]);

  await refusesLink(
    call('DELETE', hierarchy(child, '/parent'), cy.token),
    403,
    'Owner of either linked organization required',
  );
  await call('DELETE', hierarchy(child, '/parent'), ada.token);
  await refusesLink(
    decide(parent, ada.token, upward.id, 'accept'),
    409,
    'Handoff no longer pending',
  );
  await assert.rejects(auth.verifyApprovedRoleHandoff(proof), {
    status: 403,
    message: 'Organization link no longer authorizes role mobility',
  });
});

test('an id that somebody typed in capitals is found all the same', async (t) => {
  const { register, createOrganization, call, ask, offer, decide, auth } = openHierarchy(t);
  const ada = await register('Ada');
  const create = async (name: string) => (await createOrganization(ada.token, name)).id;
  const [parent, child] = [await create('Parish'), await create('Choir')];
  const employee = 'abcdef00-0000-4000-8000-000000000000';

  const request = await ask(child, ada.token, parent.toUpperCase());
  await call('POST', hierarchy(parent, `/link-requests/${request}/accept`), ada.token, {});
  const handoff = await offer(child, ada.token, parent.toUpperCase(), {
    kind: 'role-transfer',
    sourceEmployeeId: employee.toUpperCase(),
  });
  await decide(parent, ada.token, handoff.id, 'accept');
  const proof = { organizationId: parent, requesterUserId: ada.id, handoffId: handoff.id };
  assert.equal((await auth.verifyApprovedRoleHandoff(proof)).sourceEmployeeId, employee);

  const tree = await call('POST', '/api/orgs/hierarchy/bulk', ada.token, {
    rootOrganizationId: parent.toUpperCase(),
    nodes: [{ key: 'band', name: 'Band', kind: 'group' }],
  });
  assert.equal(tree.rootOrganizationId, parent);
});

test('a handoff carries no protected data and reaches related organizations only', async (t) => {
  const { register, createOrganization, link, offer, call } = openHierarchy(t);
  const ada = await register('Ada');
  const create = async (name: string) => (await createOrganization(ada.token, name)).id;
  const [top, middle, low] = [await create('Top'), await create('Middle'), await create('Low')];
  await link(middle, ada.token, top, ada.token);
  await link(low, ada.token, middle, ada.token);
  const unrelated = 'Organizations must have an accepted parent/child or sibling relationship';
  await refusesLink(offer(low, ada.token, top), 403, unrelated);
  await refusesLink(offer(low, ada.token, low), 403, unrelated);

  const invalid = 'Valid scoped VESK manager handoff required';
  const faults: readonly object[] = [
    { kind: 'order' },
    { title: ' Hi  ' },
    { summary: `${SUMMARY}\nMore` },
    { kind: 'role-transfer' },
    { sourceEmployeeId: EMPLOYEE },
    { sourceReceiptSha256: 'AB' },
    { urgent: true },
  ];
  for (const fault of faults) {
    await refusesLink(offer(low, ada.token, middle, fault), 400, invalid);
  }

  const protectedData = 'Protected data cannot enter a manager handoff';
  const secret = 'The login is password: hunter22';
  // Blanks around the text must not push the secret out of what is read.
  const hidden = `${' '.repeat(900)}${secret}${' '.repeat(900)}`;
  for (const summary of [secret, hidden, `${'words '.repeat(190)}${secret}`]) {
    await refusesLink(offer(low, ada.token, middle, { summary }), 403, protectedData);
  }

  const handoff = await offer(low, ada.token, middle, { summary: ` ${SUMMARY} ` });
  const { id, kind, title, summary, createdAt } = handoff;
  const signed = { id, from: low, to: middle, kind, title, summary, createdAt };
  assert.equal(summary, SUMMARY);
  assert.equal(handoff.integritySha256, sha256Hex(JSON.stringify(signed)));
  await refusesLink(
    call('GET', hierarchy(low, '/handoffs'), ada.token),
    405,
    'Unsupported hierarchy request',
  );
});

test('one person’s handoffs that nobody answers stop their own, and nobody else’s', async (t) => {
  const { register, createOrganization, link, offer, file } = openHierarchy(t);
  const [ada, ben] = [await register('Ada'), await register('Ben')];
  const top = (await createOrganization(ada.token, 'Top')).id;
  const low = (await createOrganization(ben.token, 'Low')).id;
  await link(low, ben.token, top, ada.token);
  await offer(top, ada.token, low);
  const accounts = JSON.parse(readFileSync(file, 'utf8')) as AccountDatabase;
  const [pending] = accounts.hierarchyHandoffs ?? [];
  assert.ok(pending);
  accounts.hierarchyHandoffs = Array.from({ length: 500 }, () => pending);
  writeFileSync(file, JSON.stringify(accounts));
  await refusesLink(offer(top, ada.token, low), 429, 'Pending handoff capacity exceeded');
  for (let count = 0; count < 50; count += 1) await offer(low, ben.token, top);
  await refusesLink(offer(low, ben.token, top), 429, 'Pending handoff capacity exceeded');
});

const idOf = (depth: number) => `00000000-0000-4000-8000-${String(depth).padStart(12, '0')}`;

test('a tree that loops or is too deep takes no links, and its owner can make it shorter', async (t) => {
  const { register, createOrganization, call, ask, file } = openHierarchy(t);
  const ada = await register('Ada');
  await createOrganization(ada.token, 'Top');
  const database = JSON.parse(readFileSync(file, 'utf8')) as AccountDatabase;
  const [top] = database.orgs as readonly [OrganizationRecord];
  const store = (depth: number, topParent: string | null) => {
    const orgs = Array.from({ length: depth + 1 }, (_, level) => ({
      ...top,
      id: idOf(level),
      parentOrganizationId: level === 0 ? topParent : idOf(level - 1),
    }));
    const single = { ...top, parentOrganizationId: null };
    writeFileSync(file, JSON.stringify({ ...database, orgs: [...orgs, single] }));
  };
  const view = async () => {
    const { children, childrenAreComplete } = await call('GET', hierarchy(idOf(0)), ada.token);
    return [(children as unknown[]).length, childrenAreComplete];
  };
  store(12, null);
  assert.deepEqual(await view(), [12, true]);
  for (const [depth, topParent, shown] of [
    [13, null, 12],
    [3, idOf(3), 3],
  ] as const) {
    store(depth, topParent);
    assert.deepEqual(await view(), [shown, false]);
    await refusesLink(
      ask(top.id, ada.token, idOf(0)),
      409,
      'Invalid organization hierarchy cycle/depth',
    );
    await call('DELETE', hierarchy(idOf(1), '/parent'), ada.token);
    assert.deepEqual(await view(), [0, true]);
  }
});
