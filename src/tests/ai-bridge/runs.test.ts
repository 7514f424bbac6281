import assert from 'node:assert/strict';
import { createHmac, hkdfSync, randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { CONNECTION, fileOf, openBridge, REQUEST, VIEWER } from '../support/bridge.js';
import { failsWith, says } from '../support/providers.js';
import { BEN, CLEO, CLUB, OWNER } from '../support/sealed-organization.js';
import { until } from '../support/until.js';

const COMMON = { scope: 'organization' };
const DELEGATED = { ...COMMON, allowVeskDelegation: true };
const LEDGER = fileOf(BEN, 'openai-audit');

test('every call leaves one signed entry with digests, and a failure stops no later call', async (t) => {
  const { key, providers, connect, run, ledger } = await openBridge(t);
  await connect(BEN);
  for (const behaviour of [failsWith(401), failsWith(302, { location: '/' })]) {
    providers.behaviour = behaviour;
    await assert.rejects(run(BEN), { status: 502 });
  }
  providers.behaviour = says('abc');
  const [receipt] = await Promise.all([run(BEN, { prompt: ' Oar ' }), run(BEN), run(BEN)]);
  assert.deepEqual(
    ledger(BEN).map(({ status, outputSha256 }) => [status, outputSha256]),
    [
      ['AI_PROVIDER_AUTH_FAILED', ''],
      ['failed', ''],
      ...Array.from({ length: 3 }, () => ['completed', sha256Hex('abc[]')]),
    ],
  );

  const fields = {
    id: receipt.receiptId,
    date: '2030-01-02',
    at: '2030-01-02T03:04:05.000Z',
    actor: BEN,
    organizationId: CLUB,
    provider: 'openai',
    scope: 'personal',
    status: 'completed',
    promptSha256: sha256Hex(' Oar '),
    outputSha256: receipt.outputSha256,
  };
  const derived = hkdfSync('sha256', key, CLUB, `wovent-ai-bridge-v1|personal|${BEN}`, 32);
  const signature = createHmac('sha256', Buffer.from(derived)).update(JSON.stringify(fields));
  assert.equal(
    JSON.stringify(ledger(BEN)[2]),
    JSON.stringify({ ...fields, signature: signature.digest('hex') }),
  );
});

test('a refused request sends nothing', async (t) => {
  const { providers, connect, run } = await openBridge(t);
  await Promise.all([connect(OWNER, COMMON), connect(VIEWER), connect(BEN)]);
  const unconsented = { consentToExternalTransfer: 'true' };
  const sensitive = [
    'my Passwords.',
    'the private\n key',
    'a health record.',
    'the children’s  address',
    'childs phone',
    '-----BEGIN OPENSSH PRIVATE KEY-----',
    `use sk-${'a-'.repeat(8)}z`,
  ];
  for (const [member, input, status, message] of [
    [BEN, { prompt: ' ab ' }, 400, /Invalid provider, purpose or bounded/],
    [BEN, { prompt: 'p'.repeat(7501) }, 400, /Invalid provider, purpose or bounded/],
    [BEN, { purpose: 'anything' }, 400, /Invalid provider, purpose or bounded/],
    [VIEWER, COMMON, 403, /requires a contributing member role/],
    [VIEWER, { purpose: 'document' }, 403, /Viewer role cannot propose/],
    ...sensitive.map((prompt) => [BEN, { ...unconsented, prompt }, 422, /Remove secrets/] as const),
    [BEN, unconsented, 403, /must be explicitly approved/],
    [CLEO, {}, 409, /not connected in the selected scope/],
    [CLEO, COMMON, 403, /has not enabled members' usage/],
  ] as const) {
    await assert.rejects(run(member, input), { status, message });
  }
  assert.deepEqual(providers.requests, []);

  const prompt = `passwordless health records, a task-${'a'.repeat(16)} and 613-555-0100`;
  await run(VIEWER, { prompt, purpose: 'research' });
  await run(OWNER, COMMON);
  await connect(BEN, { provider: 'ollama', apiKey: '' });
  await run(BEN, { ...unconsented, provider: 'ollama' });
  // Ollama has such a model answered elsewhere.
  await connect(BEN, { provider: 'ollama', apiKey: '', model: 'gpt-oss:120b-cloud' });
  const elsewhere = run(BEN, { ...unconsented, provider: 'ollama' });
  await assert.rejects(elsewhere, { status: 403, message: /must be explicitly approved/ });
});

test('a ledger is read before the call, also after it has changed, and a full one is set aside', async (t) => {
  const { providers, connect, run, ledger, write, snapshot } = await openBridge(t);
  await connect(BEN);
  await run(BEN);
  for (const [content, message] of [
    ['[{"id":]', /ledger unreadable/],
    ['{}', /audit is invalid/],
  ] as const) {
    write(LEDGER, content);
    await assert.rejects(run(BEN), { status: 409, message });
    assert.equal(snapshot().get(LEDGER), btoa(content));
  }
  assert.equal(providers.requests.length, 1);

  write(LEDGER, '[ ]\n');
  await run(BEN);
  assert.equal(ledger(BEN).length, 1);
  write(
    LEDGER,
    Array.from({ length: 19_999 }, (_, id) => ({ id })),
  );
  await run(BEN);
  const full = snapshot().get(LEDGER);
  assert.equal(ledger(BEN).length, 20_000);
  await run(BEN);
  assert.equal(ledger(BEN).length, 1);
  const archives = [...snapshot()].filter(([path]) => /-audit-archive-[\w-]{36}\.json$/.test(path));
  assert.ok(archives.length === 1 && archives[0]?.[1] === full);
});

test('an editor who becomes a viewer while waiting spends nothing', async (t) => {
  const { providers, roles, asked, connect, run } = await openBridge(t);
  await connect(OWNER, { ...COMMON, enabledForMembers: true });
  await connect(BEN);
  const first = run(BEN, COMMON);
  const answer = await providers.hold();
  asked.roles = 0;
  const waiting = [
    assert.rejects(run(BEN, COMMON), /contributing member role/),
    assert.rejects(run(BEN, { purpose: 'task' }), /Viewer role cannot/),
  ];
  await until(() => asked.roles >= 2);
  roles.set(BEN, 'viewer');
  answer();
  await Promise.all([first, ...waiting]);
  assert.equal(providers.requests.length, 1);
});

test('whoever sends many requests keeps nobody else waiting for more than one', async (t) => {
  const { bridge, providers, connect, run } = await openBridge(t);
  await connect(CLEO);
  // Anybody can found organizations, and so ask from hundreds at once.
  const organizations = [CLUB, ...Array.from({ length: 3 }, () => randomUUID())];
  const ben = organizations.map((org) => ({ org, req: { headers: { authorization: BEN } } }));
  for (const call of ben) await bridge.connect({ ...call, input: CONNECTION });
  const input = { ...REQUEST, prompt: 'one of many' };
  const many = [...ben, ...ben].map((call) => bridge.run({ ...call, input }));
  const answer = await providers.hold();
  const single = run(CLEO, { prompt: 'the only one' });
  answer();
  await Promise.all([...many, single]);
  const place = providers.requests.findIndex(({ body }) => body.input === 'the only one');
  assert.ok(place === 1 || place === 2, `it came after ${place} others`);

  // Nor whoever changes their connections again and again, though a change goes before all calls.
  const inFlight = run(CLEO);
  const end = await providers.hold();
  let changed = 0;
  const changes = ben.map(async (call) => {
    await bridge.connect({ ...call, input: CONNECTION });
    changed += 1;
  });
  const [next, begun] = [run(CLEO), providers.hold()];
  end();
  (await begun)();
  assert.ok(changed <= 2, `it came after ${changed} changes`);
  await Promise.all([inFlight, next, ...changes]);
});

test('closing ends the call in flight, records it, and begins no other', async (t) => {
  const { bridge, providers, connect, run, ledger } = await openBridge(t);
  await connect(BEN);
  const ended = [502, 503].map((status) => assert.rejects(run(BEN), { status }));
  await providers.hold();
  await bridge.close();
  assert.deepEqual([ledger(BEN).length, providers.requests.length], [1, 1]);
  await Promise.all(ended);
});

test('an employee’s task goes out only with one delegation, a grant and a harmless text', async (t) => {
  const { providers, roles, granted, connect, disconnect, infer, ledger } = await openBridge(t);
  await connect(OWNER, COMMON);
  assert.equal(await infer({ question: 'password' }), null);
  await connect(OWNER, DELEGATED);
  await assert.rejects(infer({ organizationId: OWNER }), { status: 400 });
  await assert.rejects(infer({}, BEN), /authorized VESK mission issuer required/);
  for (const question of ['Nine char', 'Ring 613 555.0100 today', 'What is the password?']) {
    await assert.rejects(infer({ question }), { status: 422, code: 'AI_BRIDGE_SENSITIVE_DATA' });
  }
  await connect(OWNER, { ...DELEGATED, provider: 'xai' });
  await assert.rejects(infer(), { status: 409, message: /exactly one/ });
  await disconnect(OWNER, { ...COMMON, provider: 'xai' });
  roles.set(OWNER, 'admin');
  await assert.rejects(infer(), /owner approval is no longer current/);
  roles.set(OWNER, 'owner');
  assert.equal(providers.requests.length, 0);

  providers.behaviour = says(' ');
  await assert.rejects(infer(), { status: 502, message: /no usable worker draft/ });
  providers.behaviour = says('A draft');
  const receipt = await infer({ templateId: 't'.repeat(101) });
  assert.match(String(providers.requests[1]?.body.input), /template: t{100}\. .* boats\?$/);
  assert.equal(receipt?.model, 'organization-bridge:openai:model-1');
  assert.deepEqual(
    ledger(CLUB).map(({ id, actor, status, outputSha256 }) => [
      id === receipt.bridgeReceiptId,
      actor,
      status,
      outputSha256,
    ]),
    [
      [false, CLEO, 'failed', ''],
      [true, CLEO, 'review-required', sha256Hex('A draft')],
    ],
  );
  granted.clear();
  await assert.rejects(infer(), /Not enrolled/);
});

test('what changes while an employee’s task waits is honoured', async (t) => {
  type Bridge = Awaited<ReturnType<typeof openBridge>>;
  const cases: [name: string, RegExp, queuedBefore?: object, meanwhile?: (b: Bridge) => unknown][] =
    [
      ['issuer', /issuer lost access/, {}, ({ roles }) => roles.set(CLEO, 'editor')],
      ['grant', /Not enrolled/, {}, ({ granted }) => granted.clear()],
      ['owner', /consent revoked/, {}, ({ roles }) => roles.set(OWNER, 'admin')],
      ['model', /Model grant changed/, { model: 'model-2' }],
      ['delegation', /Model grant changed/, { allowVeskDelegation: false }],
    ];
  for (const [name, refusal, change, meanwhile] of cases) {
    await t.test(name, async (inner) => {
      const opened = await openBridge(inner);
      const { providers, asked, connect, run, infer } = opened;
      await connect(OWNER, DELEGATED);
      const first = run(OWNER, COMMON);
      const answer = await providers.hold();
      const changing = connect(OWNER, { ...DELEGATED, ...change });
      const waiting = assert.rejects(infer(), refusal);
      await until(() => asked.grants > 0);
      meanwhile?.(opened);
      answer();
      await Promise.all([first, changing, waiting]);
      assert.equal(providers.requests.length, 1);
    });
  }
});
