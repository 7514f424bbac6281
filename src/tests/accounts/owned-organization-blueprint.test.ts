import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import type { AccountDatabase } from '../../node-runtime/accounts/auth-service/records.js';
import { type Answer, openAccounts } from '../support/accounts.js';

const node = (key: string, parentKey = 'root', more: object = {}) => ({
  key,
  name: `The ${key}`,
  kind: 'group',
  parentKey,
  ...more,
});

async function openBlueprint(t: TestContext) {
  const accounts = openAccounts(t);
  const ada = await accounts.register('Ada');
  const root = await accounts.createOrganization(ada.token, 'Parish');
  const apply = (nodes: unknown, rootOrganizationId = root.id, more: object = {}) =>
    accounts.call('POST', '/api/orgs/hierarchy/bulk', ada.token, {
      rootOrganizationId,
      nodes,
      ...more,
    });
  return { ...accounts, ada, root, apply };
}

const refuses = (outcome: Promise<unknown>, status: number, message: string) =>
  assert.rejects(outcome, { status, message: `HIERARCHY_BULK: ${message}` });

const keysOf = (answer: Answer, list: string) =>
  (answer[list] as readonly Answer[]).map(({ key }) => key);

test('a whole tree is built in one go, and again without a change', async (t) => {
  const { apply, call, ada, root } = await openBlueprint(t);
  const tree = Array.from({ length: 35 }, (_, index) =>
    node(`n${index}`, index === 0 ? 'root' : `n${Math.floor((index - 1) / 2)}`),
  );
  const first = await apply(tree);
  assert.equal(keysOf(first, 'created').length, 35);
  const second = await apply(tree);
  assert.equal(keysOf(second, 'reused').length, 35);
  assert.deepEqual(second.nodes, first.nodes);
  const { organizations } = await call('GET', '/api/auth/me', ada.token);
  const secrets = (organizations as readonly Answer[]).map(({ secret }) => secret);
  assert.equal(new Set(secrets).size, 36);
  const branch = await call('GET', `/api/orgs/${root.id}/hierarchy`, ada.token);
  assert.equal((branch.children as unknown[]).length, 35);
});

test('a blueprint that cannot be built whole leaves nothing', async (t) => {
  const { apply, register, createOrganization, admit, ada, file } = await openBlueprint(t);
  const bo = await register('Bo');
  const foreign = await createOrganization(bo.token, 'Foreign');
  await admit(bo.token, foreign.id, ada.token, 'admin');
  await createOrganization(ada.token, 'The twin');
  await createOrganization(ada.token, 'THE TWIN ');
  const before = readFileSync(file, 'utf8');

  const size = 'Valid root ID and 1-35 ordered hierarchy nodes required';
  await refuses(apply([]), 400, size);
  await refuses(apply(Array.from({ length: 36 }, (_, index) => node(`n${index}`))), 400, size);
  await refuses(apply([node('choir')], undefined, { force: true }), 400, size);
  await refuses(apply([node('choir')], foreign.id), 403, 'You must own the root organization');

  const faults: readonly unknown[] = [
    node('band', 'later'),
    node('root'),
    node('Band'),
    node('b'),
    node('choir'),
    node('band', 'root', { name: ' ab ' }),
    node('band', 'root', { name: 'The <b>' }),
    node('band', 'root', { kind: 'team' }),
    node('band', 'root', { secret: 'x' }),
    node('band', 'root', { allowExistingReparent: 1 }),
  ];
  for (const fault of faults) {
    const { key } = fault as { readonly key: string };
    const message = `Invalid, duplicate or out-of-order node: ${key}`;
    await refuses(apply([node('choir'), fault]), 400, message);
  }
  await refuses(apply([null]), 400, 'Invalid, duplicate or out-of-order node: ');
  await refuses(apply([node('twin')]), 409, 'Ambiguous existing organization name');
  await refuses(
    apply([node('choir'), node('same', 'choir', { name: 'the CHOIR' })]),
    409,
    'Organization cannot parent itself',
  );
  assert.equal(readFileSync(file, 'utf8'), before);
});

test('an existing organization moves only where the blueprint says so', async (t) => {
  const { apply, createOrganization, ada, root, file } = await openBlueprint(t);
  const choir = await createOrganization(ada.token, ' the Choir');
  const linked = await apply([node('choir'), node('band', 'choir')]);
  assert.deepEqual([keysOf(linked, 'linked'), keysOf(linked, 'created')], [['choir'], ['band']]);

  await refuses(apply([node('band')]), 409, 'Explicit same-owner reparent permission required');
  await refuses(
    apply([node('band', 'root', { allowExistingReparent: true }), node('choir', 'band')]),
    409,
    'Explicit same-owner reparent permission required',
  );
  const moved = await apply([node('band', 'root', { allowExistingReparent: true })]);
  const [entry] = moved.moved as readonly Answer[];
  assert.equal(entry?.previousParentOrganizationId, choir.id);

  const move = { allowExistingReparent: true };
  await apply([node('choir'), node('band', 'choir', move)]);
  const [band] = moved.nodes as readonly [{ readonly organizationId: string }];
  await refuses(
    apply([node('choir', 'root', move)], band.organizationId),
    409,
    'Organization hierarchy would contain a cycle',
  );

  // Organizations that are stored as each other's parents must not make the search endless.
  const database = JSON.parse(readFileSync(file, 'utf8')) as AccountDatabase;
  const orgs = database.orgs.map((organization) =>
    organization.id === root.id
      ? Object.assign(organization, { parentOrganizationId: band.organizationId })
      : organization,
  );
  writeFileSync(file, JSON.stringify({ ...database, orgs }));
  await createOrganization(ada.token, 'The club');
  await refuses(apply([node('club')]), 409, 'Organization hierarchy would contain a cycle');
});

test('nobody fills the accounts with organizations', async (t) => {
  const { apply, createOrganization, ada, root, file } = await openBlueprint(t);
  const database = JSON.parse(readFileSync(file, 'utf8')) as AccountDatabase;
  const more = Array.from({ length: 998 }, () => ({ ...database.orgs[0], id: randomUUID() }));
  writeFileSync(file, JSON.stringify({ ...database, orgs: [...database.orgs, ...more] }));
  const full = 'One account can found 1000 organizations at most';
  await refuses(apply([node('choir'), node('band')]), 409, full);
  await createOrganization(ada.token, 'The choir');
  await assert.rejects(createOrganization(ada.token, 'The band'), { status: 409, message: full });
  assert.deepEqual(keysOf(await apply([node('choir')], root.id), 'linked'), ['choir']);
});
