import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { roomProof } from '../../node-runtime/common/envelopes.js';
import { rotateOfflineOrganizationKey } from '../../node-runtime/telk-runtime/org-key-rotation.js';
import {
  appendTrainingDelegation,
  createTrainingDelegationService,
  planTrainingDelegations,
} from '../../node-runtime/workforce/training-delegation.js';
import { readRoomFile } from '../../node-runtime/workspace/workspace-rooms.js';
import type { WorkspaceOperation } from '../../public/log/core.js';
import { nodesOwn } from '../support/authorship.js';
import { LESSON, openWorkforce } from '../support/workforce.js';

type Fields = Readonly<Record<string, unknown>>;

async function openDelegation(t: TestContext) {
  const w = await openWorkforce(t);
  const managerId = await w.hire({ name: 'Vesk' });
  await w.hire({ name: 'VESK', executionState: 'revoked' });
  const order = { ...w, organizationName: w.asFeature.name, dryRun: false };
  return {
    ...w,
    managerId,
    append: (options = {}) => appendTrainingDelegation({ ...order, ...options }),
    tick: createTrainingDelegationService(w).tick,
    submitLesson: (values: Fields = {}, employeeId = w.employeeId) =>
      w.teach(employeeId, LESSON, { reviewState: 'pending', sourceRef: 'Manual', ...values }),
    valuesOf: async (type: 'ai-training' | 'ai-assignment' | 'ai-employee', id: unknown) =>
      (await w.records(type)).find((record) => record.id === id)?.values ?? {},
  };
}

test('once enabled, pending lessons get two reviewers and a pre-check, and stay pending', async (t) => {
  const d = await openDelegation(t);
  const reviewers = [await d.hire({ name: 'Ann' }), await d.hire({ name: 'Bob' })];
  const lessons = new Map<string, string>();
  for (const [values, precheck] of [
    [{}, 'source-and-hash-present-awaiting-peer-review'],
    [{ scopeOrganizationId: randomUUID(), content: 'Other' }, 'wrong-tenant-hold'],
    [{ content: 'Other' }, 'hash-mismatch-hold'],
    [{ dataClassification: 'Youth records' }, 'confidential-human-only'],
    [{ sourceRef: ' ' }, 'source-verification-needed'],
  ] as const) {
    lessons.set(await d.submitLesson(values), precheck);
  }
  await d.submitLesson({}, randomUUID());
  assert.deepEqual(await d.tick(), { checked: 1, changed: [] });
  assert.equal((await d.append({ enable: true, dryRun: true })).operations, 7);
  assert.deepEqual(d.notices, []);

  const summary = await d.append({ enable: true, now: () => Date.UTC(2031, 4, 6) });
  assert.deepEqual(
    [summary.wrote, summary.operations, summary.blockedPrechecks, summary.orphanRecords],
    [true, 7, 4, 1],
  );
  assert.equal(d.notices.length, 1);
  const manager = await d.valuesOf('ai-employee', d.managerId);
  assert.equal(manager.trainingDelegationConsent, 'owner-authorized-2031-05-06');
  for (const [id, precheck] of lessons) {
    const lesson = await d.valuesOf('ai-training', id);
    assert.deepEqual(
      [lesson.delegationReviewerId, lesson.delegationBackupReviewerId, lesson.delegationPrecheck],
      [...reviewers, precheck],
    );
    assert.equal(lesson.reviewState, 'pending');
  }

  // A better reviewer does not break up a team, and a pass with nothing new writes nothing.
  await d.hire({ name: 'Abe' });
  assert.deepEqual(await d.tick(), { checked: 1, changed: [] });
  assert.deepEqual((await d.append({ rebalance: true })).teamLeadLoad, { Abe: 1 });

  for (const id of lessons.keys()) await d.write('ai-training', { reviewState: 'approved' }, id);
  await d.tick();
  const reviewState = async () => (await d.records('ai-assignment'))[0]?.values.state;
  assert.equal(await reviewState(), 'review-sources-resolved');
  assert.deepEqual(await d.tick(), { checked: 1, changed: [] });
  for (const id of lessons.keys()) await d.write('ai-training', { reviewState: 'pending' }, id);
  await d.tick();
  assert.equal(await reviewState(), 'awaiting-independent-peer-review');
  assert.deepEqual(await d.tick(), { checked: 1, changed: [] });
  const backups = readdirSync(d.root).filter((name) => name.includes('delegation-backup'));
  assert.equal(backups.length, 1);

  const { userId: removeUserId } = (await d.addMember('Eve', 'editor')).principal;
  const { root, organizationId } = d;
  const removal = { root, organizationId, removeUserId };
  await rotateOfflineOrganizationKey({ ...removal, offlineExclusive: true, ownerConfirmed: true });
  const { proof } = readRoomFile(readFileSync(join(root, String(backups[0]))));
  assert.equal(proof, roomProof((await d.loadOrganization(organizationId)).key));
});

test('a pass opens no whole log unless there is something to write', async (t) => {
  const d = await openDelegation(t);
  await d.append({ enable: true });
  for (const name of ['Ann', 'Bob']) await d.hire({ name });
  let opened = 0;
  const { tick } = createTrainingDelegationService({
    ...d,
    loadWorkforce: d.loadOrganization,
    loadOrganization(id) {
      opened += 1;
      return d.loadOrganization(id);
    },
  });
  assert.deepEqual([await tick(), opened], [{ checked: 1, changed: [] }, 0]);
  const lesson = await d.submitLesson();
  await tick();
  assert.ok(opened > 0);
  assert.ok((await d.valuesOf('ai-training', lesson)).delegationReviewerId);
});

test('without two colleagues nothing is written, and the pass goes on', async (t) => {
  const d = await openDelegation(t);
  await d.append({ enable: true });
  await d.hire({ name: 'Ann' });
  await d.submitLesson();
  await d.accounts.createOrganization(d.token, 'Without a room');
  d.notices.length = 0;
  assert.deepEqual(await d.tick(), {
    checked: 2,
    changed: [
      { organization: 'Rowing club', error: 'Two independent peer reviewers required' },
      { organization: 'Without a room', error: 'The organization has no workspace yet' },
    ],
  });
  assert.deepEqual(d.notices, []);
  await assert.rejects(d.append({ organizationName: 'Renamed' }), /identity changed/);
});

test('review teams are chosen by department, field, preference and load', () => {
  const teams = (
    staff: readonly Fields[],
    subjects: readonly number[],
    preferred: string[] = [],
  ) => {
    const records = [
      ...[...staff, { name: 'VESK' }].map((patch) => ['ai-employee', patch] as const),
      ...subjects.map(
        (place) => ['ai-training', { employeeId: `r${place}`, reviewState: 'pending' }] as const,
      ),
    ];
    const ops = records.map(
      ([entityType, patch], place): WorkspaceOperation => ({
        opId: `o${place}`,
        actor: 'page',
        clock: 1,
        entityType,
        entityId: `r${place}`,
        patch,
      }),
    );
    const preferences = {
      byOrganization: new Map([['Club', preferred]]),
      qualityLeads: new Set<string>(),
      complianceLeads: new Set<string>(),
    };
    const log = nodesOwn(ops);
    const order = {
      organizationId: 'o',
      organizationName: 'Club',
      ...log,
      force: true,
      preferences,
    };
    return planTrainingDelegations(order)
      .changes.filter(({ entityType }) => entityType === 'ai-training')
      .map(({ patch }) =>
        [patch.delegationReviewerName, patch.delegationBackupReviewerName].join(),
      );
  };
  const peers = ['Yan', 'Zoe', 'Ann', 'Bob', 'Cat'].map((name) => ({ name, department: 'Boats' }));
  assert.deepEqual(teams(peers, [0, 1]), ['Ann,Bob', 'Bob,Ann']);
  assert.deepEqual(teams(peers, [0], ['Cat', 'Zoe']), ['Cat,Zoe']);
  const mixed = [
    { name: 'Sue', department: 'Finance' },
    { name: 'Ann' },
    { name: 'Bob', role: 'Budget keeper' },
    { name: 'Cat', role: 'Cost audit' },
    { name: 'Dan', department: ' finance ' },
  ];
  assert.deepEqual(teams(mixed, [0]), ['Dan,Cat']);
});
