import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileIdentity } from '../../node-runtime/common/files.js';
import { amend, openJournalFile } from '../../node-runtime/common/journal-file.js';
import { is } from '../../public/common/shapes.js';
import { openDataRoot } from '../support/sealed-organization.js';

const Journal = is.object({ jobs: is.list(is.object({ id: is.integer(), state: is.text() })) });

function open(t: TestContext) {
  const path = join(openDataRoot(t).root, 'journal.json');
  const damaged = (cause?: unknown) => new Error(cause ? 'No JSON' : 'No journal');
  return { path, journal: openJournalFile({ path, shape: Journal, empty: { jobs: [] }, damaged }) };
}

test('simultaneous changes all reach the file, and readers keep the value that they were given', async (t) => {
  const { path, journal } = open(t);
  const before = await journal.read();
  const jobs = [1, 2, 3].map((id) => ({ id, state: 'new' }));
  await Promise.all(jobs.map((job) => journal.change((draft) => draft.jobs.push(job))));
  assert.deepEqual(JSON.parse(readFileSync(path, 'utf8')), { jobs });
  assert.deepEqual(before, { jobs: [] });
  const after = await journal.read();
  assert.ok([after, after.jobs, ...after.jobs].every(Object.isFrozen));
});

test('a change that changes nothing, or fails, writes nothing', async (t) => {
  const { path, journal } = open(t);
  await journal.change(() => undefined);
  assert.ok(!existsSync(path));
  const job = { id: 1, state: 'new' };
  await journal.change(({ jobs }) => jobs.push(job));
  const identity = await fileIdentity(path);
  await journal.change(({ jobs }) => amend(jobs, job, { state: 'new' }));
  const failing = journal.change(({ jobs }) => {
    amend(jobs, job, { state: 'done' });
    throw new Error('Refused');
  });
  await assert.rejects(failing, /Refused/);
  assert.equal(await fileIdentity(path), identity);
  assert.deepEqual(await journal.read(), { jobs: [job] });
});

test('a long journal holds every change, wherever it is made', async (t) => {
  const { path, journal } = open(t);
  const jobs = Array.from({ length: 2500 }, (_, id) => ({ id, state: 'new' }));
  await journal.change((draft) => draft.jobs.push(...jobs));
  for (const change of [
    (list: typeof jobs) => list.push({ id: 2500, state: 'new' }),
    (list: typeof jobs) => list.splice(1200, 1, { id: 1200, state: 'done' }),
    (list: typeof jobs) => list.shift(),
    (list: typeof jobs) => list.splice(1000),
    (list: typeof jobs) => list.splice(0),
  ]) {
    change(jobs);
    await journal.change((draft) => change(draft.jobs));
    assert.deepEqual(JSON.parse(readFileSync(path, 'utf8')), { jobs });
  }
});

test('a damaged journal is an error and is never written over', async (t) => {
  const { path, journal } = open(t);
  for (const [text, message] of [
    ['{"jobs":[', 'No JSON'],
    ['{"jobs":{}}', 'No journal'],
    ['null', 'No journal'],
  ] as const) {
    writeFileSync(path, text);
    await assert.rejects(
      journal.change(({ jobs }) => jobs.push({ id: 1, state: 'new' })),
      { message },
    );
    assert.equal(readFileSync(path, 'utf8'), text);
  }
});
