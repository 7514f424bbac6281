import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { proposeVESKContext } from '../../public/workforce/vesk-context-coach.js';

const MEMBER = { organizationId: randomUUID(), userId: randomUUID(), memberRole: 'owner' };

const propose = (activity: string, source: Readonly<Record<string, unknown>>, role = 'owner') =>
  proposeVESKContext({ ...MEMBER, memberRole: role, activity, source, recordId: null });

const found = (activity: string, source: Readonly<Record<string, unknown>>) =>
  propose(activity, source)?.suggestions.map(({ id }) => id);

test('a draft gets the suggestions that it needs, in their order, and an objective without its text', () => {
  const note = propose('document', { body: 'Bring "oars" on Monday', cells: 7, owner: { a: 1 } });
  assert.deepEqual(
    note?.suggestions.map(({ id }) => id),
    ['title', 'scope', 'evidence', 'reviewer'],
  );
  assert.equal(
    note?.proposedTeamObjective,
    'Review document "document" for the signed-in organization. Assess missing title, purpose, source evidence, reviewer. Prepare internal recommendations only; do not modify or publish without review.',
  );

  const task = { title: 'Say "hi"', owner: 'Robin', date: '2031-04-05', body: 'x'.repeat(60) };
  assert.deepEqual(found('task', task), ['independent-review']);
  assert.match(
    propose('task', task)?.proposedTeamObjective ?? '',
    /^Review task "Say \\"hi\\"" for .* Assess completeness and verification\. /,
  );

  // Five are shown at most.
  assert.deepEqual(found('meeting', {}), ['title', 'date', 'time', 'organizer', 'agenda']);
  const cells = [{ address: 'A1', value: 12 }, { address: 'A2', value: '#div/0!' }, null];
  assert.deepEqual(found('spreadsheet', { title: 'Fees', cells }), [
    'formulas',
    'formula-error',
    'sheet-review',
  ]);
  const broken = [
    { address: 'A1', value: '7' },
    { address: 'A2', value: '=A1/0' },
  ];
  assert.deepEqual(found('spreadsheet', { title: 'Fees', reviewer: 'Kim', cells: broken }), [
    'formula-error',
  ]);
  const tooFar = [...Array.from({ length: 400 }, () => ({ value: '=1' })), { value: '#REF!' }];
  assert.deepEqual(found('spreadsheet', { title: 'Fees', reviewer: 'Kim', cells: tooFar }), [
    'independent-review',
  ]);
});

test('protected work gets no suggestions, whoever edits it', () => {
  const held = [
    { body: 'The PASSWORD is on the board' },
    { title: 'Child’s records', body: 'child’s record' },
    { body: 'Ask for the api\nkey' },
    { title: 'Plan', classification: 'Restricted' },
    { title: 'Plan', protected: true },
  ];
  for (const source of held) {
    const proposal = propose('note', source);
    assert.deepEqual(
      [proposal?.held, proposal?.suggestions, proposal?.canRequestTeam, proposal?.title],
      [true, [], false, ''],
      JSON.stringify(source),
    );
  }
  // Only whole words count.
  assert.equal(propose('note', { body: 'Be patiently impatient' })?.held, false);
  assert.equal(propose('note', { classification: ' GENERAL ' })?.held, false);
});

test('who may ask for a review, and for what there is advice at all', () => {
  assert.deepEqual(
    ['owner', 'admin', 'editor', 'viewer'].map((role) => propose('task', {}, role)?.canRequestTeam),
    [true, true, false, false],
  );
  for (const activity of ['shopping', 'expense', 'toString'])
    assert.equal(propose(activity, {}), null);
  assert.equal(propose('task', {}, ''), null);
  assert.equal(
    proposeVESKContext({ ...MEMBER, organizationId: 'x', activity: 'task', source: {} }),
    null,
  );
});
