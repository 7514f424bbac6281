import assert from 'node:assert/strict';
import { createDecipheriv, createHmac, hkdfSync, randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { macOf } from '../../node-runtime/vault/private-vault/master-key.js';
import { createPrivateVault } from '../../node-runtime/vault/private-vault.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import { refuses, requestOf } from '../support/accounts.js';
import { watchDisk } from '../support/disk-calls.js';
import { refused } from '../support/node.js';
import { watchParsing } from '../support/parsing-turns.js';
import { watchFlushes } from '../support/power-cut.js';
import { madeUpOrganization, startTeam } from '../support/team.js';
import { PATIENCE_MS } from '../support/until.js';

const VAULT = 'wovent-private-vault-v1';
const DENIED = 'Private record access denied';
const NOTE = { classification: 'medical', title: ' Allergies ', content: 'Penicillin' };

const readJson = (path: string): unknown => JSON.parse(readFileSync(path, 'utf8'));

function openVault(t: TestContext) {
  const scratch = mkdtempSync(join(tmpdir(), 'wovent-vault-'));
  t.after(() => rmSync(scratch, { recursive: true }));
  const root = join(scratch, 'data');
  mkdirSync(root);
  const { organizationId: orgId, authorize, join: joinMember } = madeUpOrganization();
  const start = (at = root) => {
    const { handle } = createPrivateVault({ root: at, authorize });
    return (userId: string, action: string, id = '', body: unknown = {}, onlyReadable = false) =>
      handle({ req: requestOf(userId), orgId, id, action, body, onlyReadable });
  };
  const call = start();
  const [ada, ben] = [joinMember(), joinMember()];
  return {
    scratch,
    root,
    orgId,
    ada,
    ben,
    start,
    call,
    create: async (body: object = NOTE) => String((await call(ada, 'create', '', body)).id),
    keyFile: join(root, VAULT, 'host-master.key'),
    fileOf: (name: string, at = root) => join(at, VAULT, orgId, `${name}.json`),
  };
}

test('a record is its owner’s alone until it is shared, and again once that is withdrawn', async (t) => {
  const { root, call, create, ada, ben, fileOf } = openVault(t);
  const listed = async (userId: string) =>
    listOf((await call(userId, 'list')).records).map(fieldsOf);
  assert.deepEqual([await listed(ada), readdirSync(root)], [[], []]);
  const id = await create();
  await refuses(call(ben, 'read', id), 403, DENIED);
  await refuses(call(ben, 'grant', id, { userId: ben }), 403, DENIED);
  await refuses(call(ada, 'read', randomUUID()), 404, 'Private record unavailable');
  await refuses(call(ada, 'read', '../audit'), 400, 'Malformed private record identifier');
  await refuses(call(ada, 'revoke', id, { userId: ada }), 400, 'Invalid private record recipient');
  await refuses(call(ada, 'revoke', id, { userId: ben }), 400, 'Recipient already has no access');
  await refuses(
    call(ada, 'grant', id, { userId: randomUUID() }),
    403,
    'Recipient is not a current organization member',
  );
  await refuses(call(ada, 'update', id, { title: 'No' }), 400, 'Invalid revised private record');

  const [, , regranted] = await Promise.all([
    call(ada, 'grant', id, { userId: ben }),
    call(ada, 'update', id, { title: 'Allergies', content: 'Penicillin, wasps' }),
    call(ada, 'grant', id, { userId: ben }),
  ]);
  assert.deepEqual([regranted.version, regranted.activeRecipients], [4, 1]);
  const read = await call(ben, 'read', id);
  assert.deepEqual(
    [read.content, read.owner, 'sharedWithUserIds' in read],
    ['Penicillin, wasps', false, false],
  );
  assert.deepEqual((await call(ada, 'read', id)).sharedWithUserIds, [ben]);
  assert.deepEqual(
    (await listed(ben)).map(({ owner, sharedWith }) => [owner, sharedWith]),
    [[false, 1]],
  );
  await refuses(
    call(ben, 'update', id, NOTE),
    403,
    'Only the record owner may change private access',
  );

  await call(ada, 'revoke', id, { userId: ben });
  await refuses(call(ben, 'read', id), 403, DENIED);
  assert.deepEqual(await listed(ben), []);
  assert.doesNotMatch(readFileSync(fileOf(id), 'utf8'), new RegExp(`${ben}|Allergies|Penicillin`));
  assert.deepEqual(
    listOf(readJson(fileOf('audit'))).map((entry) => fieldsOf(entry).action),
    [
      'create',
      'grant-rotated-keys',
      'rekey-update',
      'grant-rotated-keys',
      'read',
      'read',
      'revoke-rotated-keys',
    ],
  );
});

test('whoever has the master key can open a record from its documented form', async (t) => {
  const { orgId, create, ada, keyFile, fileOf } = openVault(t);
  const id = await create();
  const master = readFileSync(keyFile);
  const { integrity, ...record } = fieldsOf(readJson(fileOf(id)));
  assert.equal(
    integrity,
    createHmac('sha256', master).update(JSON.stringify(record)).digest('hex'),
  );
  const open = (key: Buffer, box: unknown, purpose: string): Buffer => {
    const part = (name: string) => Buffer.from(String(fieldsOf(box)[name]), 'base64url');
    const decipher = createDecipheriv('aes-256-gcm', key, part('iv'));
    decipher
      .setAAD(Buffer.from(`wovent-vault-v1|${orgId}|${id}|1|${purpose}`))
      .setAuthTag(part('tag'));
    return Buffer.concat([decipher.update(part('data')), decipher.final()]);
  };
  const memberKey = Buffer.from(
    hkdfSync('sha256', master, orgId, `wovent-private-user-v1:${ada}`, 32),
  );
  const dataKey = open(memberKey, fieldsOf(record.wrapped)[ada], `wrap:${ada}`);
  assert.equal(
    String(open(dataKey, record.payload, 'content')),
    '{"title":"Allergies","content":"Penicillin"}',
  );
});

test('a file must be what its name and type say, and is never revised', async (t) => {
  const { call, create, ada } = openVault(t);
  const jpeg = (length: number) =>
    Buffer.concat([Buffer.from('ffd8ff', 'hex'), randomBytes(length - 3)]).toString('base64');
  const photo = { filename: 'Scan (1).JPEG', mime: 'image/jpeg', base64: jpeg(2 * 1024 * 1024) };
  const withFile = (attachment: unknown) => create({ ...NOTE, content: '', attachment });
  const format = 'Unsupported protected attachment format';
  const corrupt = 'Protected attachment corrupt or too large';
  const cases: [attachment: unknown, status: number, text: string][] = [
    [null, 400, 'Invalid protected attachment'],
    [{ ...photo, size: 1 }, 400, 'Invalid protected attachment'],
    [{ ...photo, filename: '../scan.jpg' }, 415, format],
    [{ ...photo, filename: 'scan.png' }, 415, format],
    [
      { ...photo, base64: `${jpeg(33)}\n` },
      413,
      'Protected attachment exceeds size or encoding limit',
    ],
    [{ ...photo, base64: jpeg(32).replace('=', '') }, 413, corrupt],
    [{ ...photo, base64: jpeg(2 * 1024 * 1024 + 1) }, 413, corrupt],
    [
      { ...photo, filename: 'scan.pdf', mime: 'application/pdf' },
      415,
      'Protected attachment header mismatch',
    ],
  ];
  for (const [attachment, status, text] of cases) await refuses(withFile(attachment), status, text);
  for (const body of [
    { ...NOTE, content: ' ' },
    { ...NOTE, classification: 'secret' },
  ]) {
    await refuses(create(body), 400, 'Specify a classification, title and bounded private record');
  }

  const id = await withFile(photo);
  assert(fieldsOf((await call(ada, 'read', id)).attachment).base64 === photo.base64);
  await assert.rejects(call(ada, 'update', id, NOTE), { status: 409 });
});

test('edits to a record or to the audit list are noticed while the vault runs, and change nothing', async (t) => {
  const { call, create, ada, ben, fileOf } = openVault(t);
  const id = await create();
  await call(ada, 'read', id);
  const [record, audit] = [readFileSync(fileOf(id), 'utf8'), readFileSync(fileOf('audit'), 'utf8')];

  writeFileSync(fileOf(id), record.replace('"allowedUserIds":[', `$&"${ben}",`));
  for (const action of ['list', 'read']) {
    await refuses(call(ben, action, id), 500, 'Private record integrity validation failed');
    // For the node's log: somebody has to mend it.
    await assert.rejects(call(ben, action, id), { path: fileOf(id) });
  }
  writeFileSync(fileOf(id), record);
  const copy = randomUUID();
  writeFileSync(fileOf(copy), record);
  await refuses(call(ada, 'read', copy), 500, 'Private record metadata integrity failure');

  for (const edited of [
    audit.replace(ada, `${ben} `),
    JSON.stringify(listOf(JSON.parse(audit)).slice(1)),
  ]) {
    writeFileSync(fileOf('audit'), edited);
    for (const action of ['read', 'grant']) {
      await refuses(
        call(ada, action, id, { userId: ben }),
        500,
        'Private vault audit chain integrity failure',
      );
    }
    assert.equal(readFileSync(fileOf(id), 'utf8'), record);
  }
});

test('while the audit list of many years is checked, the node serves others', async (t) => {
  const { start, create, ada, keyFile, fileOf } = openVault(t);
  const id = await create();
  const master = readFileSync(keyFile);
  const entries = listOf(readJson(fileOf('audit'))).map(fieldsOf);
  while (entries.length < 10_000) {
    const { hash: prev, ...last } = entries.at(-1) ?? {};
    const fields = { ...last, action: 'read', prev };
    entries.push({ ...fields, hash: macOf(master, fields) });
  }
  writeFileSync(fileOf('audit'), JSON.stringify(entries));

  const turns = watchParsing(t);
  await start()(ada, 'read', id);
  assert.ok(turns() > 5, `parsed in ${turns()} turns`);
  assert.deepEqual(listOf(readJson(fileOf('audit'))).slice(0, -1), entries);

  // A copy that another program has made while the list grew may end with a comma, or have the next entry
  // behind its own end.
  const call = start();
  for (let read = 0; read < 4; read += 1) await call(ada, 'read', id);
  const text = readFileSync(fileOf('audit'), 'utf8');
  for (const copy of [text.replace(/\]$/, ','), `${text}{"at":""}]`]) {
    writeFileSync(fileOf('audit'), copy);
    await start()(ada, 'read', id);
    assert.equal(listOf(readJson(fileOf('audit'))).length, entries.length + 6);
  }

  // Whoever has looked at the file may have saved it in another form.
  writeFileSync(fileOf('audit'), JSON.stringify(entries, null, 2));
  await start()(ada, 'read', id);
  assert.equal(listOf(readJson(fileOf('audit'))).length, entries.length + 1);
});

test('a damaged record keeps nobody from the others', async (t) => {
  const { ada, call, create, fileOf } = openVault(t);
  const [id, damaged] = [await create(), await create()];
  writeFileSync(fileOf(damaged), '{');
  const list = await call(ada, 'list', '', {}, true);
  assert.deepEqual(
    [listOf(list.records).map((row) => fieldsOf(row).id), list.unreadable],
    [[id], 1],
  );
  await assert.rejects(call(ada, 'list'), { path: fileOf(damaged) });
});

test('there is one master key, and no new one beside records', async (t) => {
  const { start, call, create, ada, keyFile } = openVault(t);
  const other = start();
  const [own, others] = await Promise.all([create(), other(ada, 'create', '', NOTE)]);
  await Promise.all([other(ada, 'read', own), call(ada, 'read', String(others.id))]);

  const key = readFileSync(keyFile);
  rmSync(keyFile);
  const restarted = start();
  await refuses(restarted(ada, 'create', '', NOTE), 500, 'Invalid protected vault master key');
  assert(!existsSync(keyFile));
  writeFileSync(keyFile, key);
  assert.equal((await restarted(ada, 'read', own)).content, 'Penicillin');
});

test('a power cut after the first record does not take the key that opens it', async (t) => {
  const { scratch, root, create, keyFile } = openVault(t);
  const leave = await watchFlushes(t, root);
  await create();
  const left = join(scratch, 'left');
  leave(left);
  assert.deepEqual(readFileSync(join(left, VAULT, 'host-master.key')), readFileSync(keyFile));
});

test('whenever the node is killed, the vault opens again and holds no change without its entry', async (t) => {
  const { scratch, root, start, call, create, ada, ben, fileOf } = openVault(t);
  // A copy made just before a change to the disk is what a kill at that moment leaves.
  const kills: { readonly at: string; readonly answered: number }[] = [];
  let answered = 0;
  const stop = watchDisk(() => {
    const at = join(scratch, String(kills.length));
    cpSync(root, at, { recursive: true });
    kills.push({ at, answered });
  });
  try {
    const id = await create();
    answered = 1;
    await call(ada, 'grant', id, { userId: ben });
    answered = 2;
    await call(ada, 'revoke', id, { userId: ben });
  } finally {
    stop();
  }

  assert(kills.length > 20);
  for (const { at, answered } of kills) {
    const entries = existsSync(fileOf('audit', at))
      ? listOf(readJson(fileOf('audit', at))).length
      : 0;
    const restarted = start(at);
    const [row] = listOf((await restarted(ada, 'list')).records);
    const version = row
      ? Number((await restarted(ada, 'read', String(fieldsOf(row).id))).version)
      : 0;
    assert(answered <= version && version <= entries, `version ${version} with ${entries} entries`);
    await restarted(ada, 'create', '', NOTE);
  }
});

test('over HTTP the longest text can be revised, and the organization’s owner is kept out', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron', 'Ben Okri');
  const [owner, { token }] = people;
  const records = `/api/private/orgs/${orgId}/records`;
  const { id } = await node.call('POST', records, token, NOTE);
  const path = `${records}/${String(id)}`;
  const content = 'я'.repeat(12_000);
  const escaped = JSON.stringify({ title: 'Long', content }).replaceAll('я', '\\u044f');
  assert.equal((await node.ask('PUT', path, token, escaped)).status, 200);
  assert((await node.call('GET', path, token)).content === content);

  assert.deepEqual(await refused(await node.ask('GET', path, owner.token)), [403, DENIED]);
  assert.deepEqual(await refused(await node.ask('DELETE', path, token)), [
    405,
    'Invalid protected record operation',
  ]);
  // A stranger is refused before the node takes their file.
  const headers = { 'content-length': 2_000_000 };
  const asking = request(`${node.address}${records}`, { method: 'POST', headers });
  asking.flushHeaders();
  const signal = AbortSignal.timeout(PATIENCE_MS);
  const [answer] = (await once(asking, 'response', { signal })) as [IncomingMessage];
  assert.equal(answer.statusCode, 401);
  asking.on('error', () => undefined).destroy();

  const foreign = await node.ask('GET', path, token, undefined, {
    origin: 'https://elsewhere.example',
  });
  assert.deepEqual(await refused(foreign), [403, 'Cross-origin protected record operation denied']);
});
