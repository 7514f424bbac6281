import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { createExpertTrainingSourceReader } from '../../../node-runtime/telk-runtime/reasoning/expert-training-source-reader.js';
import { refuses } from '../../support/accounts.js';

const roleId = 'accountant';
const FOLDER = `02_INDUSTRIES/finance/${roleId}`;
const INDEX = '00_INDEX/ALL_516_AI_EMPLOYEES.json';
const IDENTITY = `${FOLDER}/01_IDENTITY_AND_JOB.json`;
const COVERAGE = `${FOLDER}/13_FULL_SOURCE_COVERAGE.json`;
const CASEBOOK = `${FOLDER}/11_REAL_SOURCE_TASK_CASEBOOK.json`;

const indexWith = (path: string, others = 515) => [
  { id: roleId, path },
  ...Array(others).fill(null),
];

const FILES = {
  [INDEX]: indexWith(FOLDER),
  [IDENTITY]: {
    id: roleId,
    title: 'Accountant',
    currentExpertQualification: 'NOT_QUALIFIED',
    privateOrganizationDataIncluded: false,
    occupationalMapping: 'title-matched',
  },
  [COVERAGE]: { roleId, professionallyCertified: false },
  [CASEBOOK]: {
    roleId,
    sourceRoleMapping: 'title-matched',
    cases: [
      { caseId: 'short', exactSourceDuty: 'Check every budget.' },
      { caseId: 'first', exactSourceDuty: 'Count the petty cash each week.' },
      { caseId: 'second', exactSourceDuty: 'File the receipts by their date.' },
      { exactSourceDuty: 'Compare budgets with spending.' },
    ],
  },
};

function corpus(t: TestContext, changes: Readonly<Record<string, object>> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'wovent-corpus-'));
  t.after(() => rmSync(home, { recursive: true }));
  const root = join(home, 'corpus');
  const write = (path: string, value: object) => {
    const text = JSON.stringify(value);
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
    return { path, bytes: text.length, sha256: sha256Hex(text) };
  };
  const records = Object.entries({ ...FILES, ...changes }).map((file) => write(...file));
  write('00_ADMIN/MASTER_TRAINING_LIBRARY_SHA256_20261120.json', {
    schema: 'wovent.telk.training-library-comprehensive-integrity.v1',
    sourceRootCoversOnlyPublicOccupationalAndTrainingData: true,
    manifestRecords: [...records, ...Array(500).fill(null)],
  });
  return { home, write, ...createExpertTrainingSourceReader({ root }) };
}

const fails = (outcome: Promise<unknown>, message: string, status = 409) =>
  refuses(outcome, status, `VESK_PUBLIC_TRAINING: ${message}`);

test('the closest duties come first, as references that nobody approved', async (t) => {
  const lookup = await corpus(t).retrieve({ roleId, question: 'Our BUDGET', max: 2 });
  assert.equal(lookup.reason, 'PUBLIC_ROLE_SOURCE_RETRIEVED');
  assert.deepEqual(
    lookup.evidence.map(({ id, approved }) => [id, approved]),
    [
      ['public-occupation:accountant:2', false],
      ['public-occupation:accountant:first', false],
    ],
  );

  for (const [change, reason] of [
    [{ sourceRoleMapping: 'verified-exact-occupation' }, 'UNVERIFIED_OCCUPATION_MAPPING'],
    [{ cases: [] }, 'NO_MATCHED_OCCUPATIONAL_TASK'],
  ] as const) {
    const changed = corpus(t, { [CASEBOOK]: { ...FILES[CASEBOOK], ...change } });
    const none = await changed.retrieve({ roleId });
    assert.deepEqual([none.available, none.reason, none.evidence], [false, reason, []]);
  }
});

test("files that are not the role's own are refused", async (t) => {
  const cases: [Readonly<Record<string, object>>, string][] = [
    [{ [INDEX]: indexWith(FOLDER, 514) }, 'incomplete training directory'],
    [
      { [INDEX]: indexWith('02_INDUSTRIES/chief-accountant') },
      'training role directory does not bind the requested employee',
    ],
    [{ [INDEX]: indexWith('02_INDUSTRIES/../../accountant') }, 'training source path is invalid'],
    [
      { [INDEX]: indexWith('02_INDUSTRIES/accountant') },
      'training source not recorded in the source manifest',
    ],
    [{ [IDENTITY]: { id: roleId } }, 'training role identity cannot be verified'],
    [
      { [COVERAGE]: { roleId, professionallyCertified: true } },
      'public occupational sources cannot certify professional expertise',
    ],
    [{ [CASEBOOK]: { roleId: 'other', cases: [] } }, 'occupational duties not bound to this role'],
    [{ [CASEBOOK]: ['x'.repeat(400_000)] }, 'training source size or manifest hash invalid'],
  ];
  for (const [changes, message] of cases) {
    await fails(corpus(t, changes).retrieve({ roleId }), message);
  }
  for (const query of [{ roleId: 'custom' }, { roleId, max: 6 }]) {
    await fails(corpus(t).retrieve(query), 'employee role or retrieval query not authorized', 403);
  }
});

test('a file that was changed, or that lies outside the corpus, is refused', async (t) => {
  const { home, root, write, retrieve } = corpus(t);
  write(COVERAGE, { ...FILES[COVERAGE], roleId: 'accountants' });
  await fails(retrieve({ roleId }), 'training source changed size');
  write(COVERAGE, { ...FILES[COVERAGE], roleId: 'ACCOUNTANT' });
  await fails(retrieve({ roleId }), 'training source hash mismatch');

  renameSync(join(root, FOLDER), join(home, 'corpus-outside'));
  symlinkSync(join(home, 'corpus-outside'), join(root, FOLDER), 'junction');
  await fails(retrieve({ roleId }), 'training source points outside E corpus');
});
