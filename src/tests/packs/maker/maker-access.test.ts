// Who reaches the corpus and the fixed tests, and what the corpus gives.

import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { fixedTestEnrollmentPolicy } from '../../../node-runtime/packs/maker/fixed-test-enrollment.js';
import {
  retrieveKRTReferences,
  scoreKRTChunk,
  toVESKEvidence,
} from '../../../node-runtime/packs/maker/krt-company-knowledge.js';
import {
  type LoadedOrganization,
  liveRecord,
} from '../../../node-runtime/workspace/organization-loader.js';
import { standingIn } from '../../../public/log/authorship.js';
import type { EntityType } from '../../../public/log/core.js';
import { nodesOwn } from '../../support/authorship.js';
import { folderWith, writeFiles } from '../../support/folders.js';
import { corpusLine, KELVO_ASSIGNMENT, MARKERS, packWorkspace } from '../../support/packs.js';
import { openWorkforce } from '../../support/workforce.js';

async function openCorpus(t: TestContext) {
  const {
    hire,
    loadOrganization,
    organizationId,
    requester,
    asFeature: maker,
  } = await openWorkforce(t);
  const id = await hire({ name: 'VESK', ...MARKERS.VESK });
  const organization = await loadOrganization(organizationId);
  const agent = liveRecord(organization, 'ai-employee', id);
  assert.ok(agent);
  const folder = await folderWith(t);
  const query = { organization, agent, requester, question: 'What is the retention schedule?' };
  return {
    query,
    maker,
    line: (title: string, content: string, fields = {}) =>
      corpusLine(organizationId, title, content, fields),
    store: (text: string) => writeFiles(folder, { corpus: text }),
    retrieve: (changed: Partial<typeof query> = {}, options = {}) =>
      retrieveKRTReferences(
        { ...query, ...changed },
        { corpusPath: join(folder, 'corpus'), maker, ...options },
      ),
  };
}

test("the corpus is not even opened for anybody but the maker's manager and administrators", async (t) => {
  const {
    query: { agent, requester },
    maker,
    retrieve,
  } = await openCorpus(t);
  const agentWith = (values: object) => ({
    agent: { ...agent, values: { ...agent.values, ...values } },
  });
  for (const [attempt, message] of [
    [() => retrieve({}, { maker: { ...maker, name: 'Another' } }), /unavailable outside/],
    [() => retrieve({}, { maker: { id: '', name: '' } }), /unavailable outside/],
    [() => retrieve(agentWith({ name: 'Mara' })), /restricted to this organization's VESK/],
    [() => retrieve(agentWith({ templateId: 'vesk-universal' })), /restricted to this/],
    [() => retrieve({ agent: { ...agent, id: 'made-up' } }), /Unregistered/],
    [() => retrieve({ requester: { ...requester, organizationRole: 'editor' } }), /owner\/admin/],
  ] as const) {
    await assert.rejects(attempt, { status: 403, message });
  }
  await assert.rejects(retrieve(), { code: 'ENOENT' });
  assert.deepEqual(await retrieve({}, { corpusPath: '' }), []);
  for (const question of [' five5 ', 'x'.repeat(1801)])
    assert.deepEqual(await retrieve({ question }), []);
});

test('leads are the best valid passages of three different files', async (t) => {
  const { line, store, retrieve, maker } = await openCorpus(t);
  const best = 'retention schedule '.repeat(5);
  await store(
    [
      // However many of these come first, they take no place in the ranking.
      ...Array.from({ length: 15 }, () =>
        line('Retention schedule', best, { contentSha256: sha256Hex('') }),
      ),
      line('Retention schedule', best, { organizationId: 'another' }),
      line('Retention schedule', best, { padding: 'x'.repeat(200_000) }),
      '{ not JSON',
      line('Nothing', 'Unrelated'),
      line('Zoning', 'retention'),
      line('Minutes', 'retention'),
    ].join('\r\n') +
      // One file has more passages than the ranking has places.
      `\r${`${line('Retention', 'retention schedule')}\n`.repeat(15)}${line('Retention', best)}\n${line('Board', 'schedule')}\r`,
  );
  const found = await retrieve();
  assert.deepEqual(
    found.map(({ title }) => title),
    ['Retention', 'Board', 'Minutes'],
  );
  const [first] = found;
  assert.ok(first);
  assert.match(
    toVESKEvidence(first, maker).content,
    /^Unverified.*Retention.md ; modified unknown\nretention/,
  );
  assert.throws(() => toVESKEvidence({ ...first, approved: false }, maker), /Unscoped/);
  assert.equal((await retrieve({}, { maxEvidence: 0 })).length, 1);

  // The three blanks put a CR at the end of a chunk, and its LF at the start of the next.
  await store(`   ${'\r\n'.repeat(175_000)}`);
  assert.deepEqual(await retrieve(), []);
  await store(`${'\n'.repeat(175_000)}x`);
  await assert.rejects(retrieve(), /exceeded approved bound/);
});

test('a lead quotes the part of its passage that answers the question', async (t) => {
  const { line, store, retrieve } = await openCorpus(t);
  const answer = 'The retention schedule says seven years.';
  const filler = 'Boats are rinsed after every outing. '.repeat(68);
  for (const content of [filler + answer, `${filler}${answer} ${filler.slice(0, 370)}`]) {
    await store(`\uFEFF${line('Minutes', content)}`);
    const [lead] = await retrieve();
    assert.match(lead?.content ?? '', /^Unverified.* ; modified unknown\nBoats are rinsed/);
    assert.ok(lead && lead.content.length <= 1200 && lead.content.includes(answer));
  }
  // Neither sentences nor blanks to cut at.
  await store(line('Minutes', `${'船'.repeat(2900)}保留期限`));
  const [lead] = await retrieve({ question: '文件的保留期限是多久？' });
  assert.match(lead?.content ?? '', /船保留期限$/);
});

test('a score counts title words, up to four occurrences, and the whole phrase', () => {
  for (const [question, title, content, score] of [
    ['what about our company', 'company', 'company', 0],
    ['tax', 'Syntax', '', 7],
    ['aaa', '', 'aaaaaaa', 2],
    ['policy', '', 'Policy '.repeat(9), 4],
    ['travel for the POLICY', '', 'travel policy', 12],
    ['--follow-up', '', 'follow up', 0],
    ['Срок хранения?', 'Хранение', 'Срок хранения', 12],
    ['Où est l’été ?', 'Été', '', 7],
    ['税法有什么变化', '税法', '', 7],
  ] as const) {
    assert.equal(scoreKRTChunk(question, { title, content }), score, question);
  }
});

test("only the maker's assigned Orvan and registered KELVO may be granted the fixed tests", () => {
  const orvan = { name: 'Orvan', ...MARKERS.Orvan };
  const kelvo = { name: 'KELVO', ...MARKERS.KELVO };
  const [outside, unfit] = [/limited to registered/, /^Fixed tests require/];
  const cases: [
    employee: { name: string } & Record<string, string>,
    assignment: object,
    reason: RegExp,
    org?: object,
    /** The records that an editor has made. */
    madeUp?: EntityType,
  ][] = [
    [orvan, {}, /^Assigned/],
    [kelvo, KELVO_ASSIGNMENT, /^KRT-only/],
    [orvan, { employeeId: 'another' }, unfit],
    [{ ...orvan, name: 'orvan' }, {}, unfit],
    [{ ...kelvo, role: 'Analyst' }, KELVO_ASSIGNMENT, unfit],
    [kelvo, { ...KELVO_ASSIGNMENT, description: 'x'.repeat(30) }, unfit],
    [kelvo, { ...KELVO_ASSIGNMENT, krtAssignmentKey: '' }, unfit],
    [{ ...orvan, executionState: 'revoked' }, {}, outside],
    [kelvo, KELVO_ASSIGNMENT, unfit, {}, 'ai-assignment'],
    [kelvo, KELVO_ASSIGNMENT, outside, {}, 'ai-employee'],
    [orvan, {}, outside, { kind: 'business' }],
    [orvan, {}, outside, { name: 'Namesake' }],
  ];
  const editor = { userId: 'eve', isInCharge: false, place: 0 };
  for (const [values, assignment, expected, org, madeUp] of cases) {
    const { workspace, named } = packWorkspace('corporation', [
      ['ai-employee', 'e', values],
      ['ai-assignment', 'a', { employeeId: 'e', ...assignment }],
    ]);
    const { ops, standing } = nodesOwn(workspace.ops);
    const organization = {
      orgId: workspace.id,
      org: { ...workspace, ...org },
      ops,
      standing: (type: EntityType, id: string) =>
        type === madeUp ? standingIn(ops, () => editor)(type, id) : standing(type, id),
    };
    const { allowed, reason } = fixedTestEnrollmentPolicy(
      { organization: organization as unknown as LoadedOrganization, employee: named(values.name) },
      workspace,
    );
    assert.match(reason, expected);
    assert.equal(allowed, expected !== outside && expected !== unfit);
  }
});
