import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { rankDirectorySpecialists } from '../../../node-runtime/telk-runtime/manager/directory-staffing.js';
import { planVESKStaffing } from '../../../node-runtime/telk-runtime/manager/organization-manager/staffing.js';
import { selectVESKCorraDraftSource } from '../../../node-runtime/telk-runtime/work-basis/document-effect-selector.js';
import type { EntityType, WorkspaceOperation } from '../../../public/log/core.js';
import { nodesOwn } from '../../support/authorship.js';

type Fields = Readonly<Record<string, unknown>>;

const organizationId = randomUUID();

/** Each record's id is its place in the list; the last is the newest. */
const logOf = (entityType: EntityType, records: readonly Fields[]): WorkspaceOperation[] =>
  records.map((patch, place) => ({
    opId: randomUUID(),
    actor: 'page',
    clock: place + 1,
    entityType,
    entityId: String(place),
    patch,
  }));

const teamFor = (
  objective: string,
  staff: readonly Fields[] = [],
  barredIds: readonly string[] = [],
) => {
  const barred = new Map(barredIds.map((id) => [id, []]));
  const log = nodesOwn(logOf('ai-employee', staff));
  return planVESKStaffing({ objective, organizationId, barred, ...log }).team;
};

test('each rule and each keyword bucket staffs its roles', () => {
  for (const [objective, ...roles] of [
    ['KELVO, run diagnostics on the budget', 'software-engineer', 'qa-engineer'],
    ['Fix the bug in our budget', 'software-engineer', 'qa-engineer'],
    ['Freshen up the website', 'product-designer', 'qa-engineer'],
    ['Tidy up the minutes', 'document-controller', 'project-manager'],
    ['Prepare the budget spreadsheet', 'accountant', 'financial-analyst'],
    ['Check the soap formula', 'data-analyst', 'financial-analyst'],
    [
      'Improve the lavender soap',
      'manufacturing--manufacturing-engineer',
      'manufacturing--quality-assurance-manager',
    ],
    ['Look into the data breach', 'cybersecurity', 'compliance'],
    ['Get ready for summer camp', 'operations-manager', 'compliance'],
    ['Weigh the evidence we have', 'research-scientist', 'data-analyst'],
    ['Think about advertising', 'marketing-manager', 'social-media'],
    ['Move the next meeting', 'project-manager', 'executive-assistant'],
    ['Wash and fold the tablecloths', 'project-manager', 'operations-manager'],
    ['Hire a custom employee for payroll reconciliation', 'custom'],
  ] as const) {
    assert.deepEqual(
      teamFor(objective).map(({ profile }) => profile.id),
      roles,
      objective,
    );
  }
  const named = teamFor('Have the accountant check the website');
  assert.deepEqual([named[0]?.profile.id, named[0]?.stage], ['accountant', 'lead']);
  for (const objective of ['  Too short  ', 'x'.repeat(901), 'Ring the bell \u0007 twice']) {
    assert.throws(() => teamFor(objective), { status: 400 });
  }
});

test('present employees are preferred to new ones, and a named engineer to the newest', () => {
  const engineer = { templateId: 'software-engineer' };
  const staff = [
    { ...engineer, name: 'Orvan' },
    { ...engineer, name: 'Newest' },
    { ...engineer, name: 'Gone', executionState: 'revoked' },
    { templateId: 'custom', name: 'Tess', role: 'trail upkeep' },
  ];
  const lead = (objective: string, ...barred: readonly string[]) => {
    const [slot] = teamFor(objective, staff, barred);
    return [slot?.employeeName, slot?.requiresNewEmployee];
  };
  assert.deepEqual(lead('Let orvan fix the bug'), ['Orvan', false]);
  assert.deepEqual(lead('Let KELVO fix the bug'), ['Newest', false]);
  // Where the owner has revoked somebody's permission, a colleague does the work, and no newcomer.
  assert.deepEqual(lead('Let orvan fix the bug', '0'), ['Newest', false]);
  assert.deepEqual(lead('Let orvan fix the bug', '0', '1'), ['Orvan', false]);
  assert.deepEqual(lead('Find a new specialist for trail upkeep'), ['Tess', false]);
  assert.deepEqual(lead('Find a new specialist for beekeeping'), [
    'VESK Custom — beekeeping',
    true,
  ]);
});

test('the scorer puts a named title first and ignores words that every profile has', () => {
  const ranked = rankDirectorySpecialists('Ask our accountant to check the receipts and invoices');
  assert.deepEqual([ranked[0]?.id, ranked[0]?.exactTitle], ['accountant', true]);
  assert.ok(ranked.every(({ matchedTerms }) => !matchedTerms.includes('and')));
  assert.deepEqual(rankDirectorySpecialists('VESK, please help the team and our staff'), []);
  assert.equal(rankDirectorySpecialists('Safety of the water supply', { max: 3 }).length, 3);
  assert.throws(() => rankDirectorySpecialists('Too short'), /bounded objective/);
});

test('a draft source is chosen only when one approved source fits best', () => {
  const content = 'Boats are rinsed after every outing.';
  const source = (title: string, values: Fields = {}) => ({
    title,
    content,
    sourceSha256: sha256Hex(content),
    employeeId: 'corra',
    scopeOrganizationId: organizationId,
    reviewState: 'approved',
    ...values,
  });
  const select = (sources: readonly Fields[], objective = 'Draft the boat care procedure') =>
    selectVESKCorraDraftSource({
      ...nodesOwn(logOf('ai-knowledge', sources)),
      employeeId: 'corra',
      organizationId,
      objective,
    })?.sourceId;
  assert.equal(select([source('Boat care'), source('Boat names')]), '0');
  assert.equal(select([source('Boat care'), source('Care of a boat')]), undefined);
  assert.equal(select([source('Boat care')], 'The boat procedure needs a draft'), undefined);
  for (const fault of [
    { content: `${content} Or not.` },
    { employeeId: 'another' },
    { reviewState: 'pending' },
    { classification: 'confidential' },
    { scopeOrganizationId: randomUUID() },
  ]) {
    assert.equal(select([source('Boat care', fault), source('Boat names')]), '1');
  }
});
