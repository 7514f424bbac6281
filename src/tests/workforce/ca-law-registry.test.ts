import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  CANADIAN_LAW_ENTRIES,
  legalApplicabilityWarnings,
  legalProfile,
  legalSourcePack,
  selectCanadianLaws,
} from '../../public/workforce/ca-law-registry.js';

test('an organization and a task select their laws, in order', () => {
  const bcCompany = { kind: 'corporation', province: 'BC', incorporation: 'bc' };
  const charity = { kind: 'nonprofit', province: 'ON', charityRegistrationVerified: true };
  const cases: [organization: object, task: string, ids: string][] = [
    [{}, '', 'pipeda'],
    [{ province: 'BC' }, '', 'bc-pipa pipeda'],
    [{ province: 'bc' }, '', 'pipeda'],
    [bcCompany, 'Prepare the annual shareholders resolution', 'bc-pipa bc-bca cbca'],
    [{ ...bcCompany, incorporation: 'federal' }, '', 'bc-pipa cbca pipeda'],
    [{ ...bcCompany, incorporation: 'unknown' }, 'Water the plants', 'bc-pipa holdco pipeda'],
    [{ kind: 'holding-company', province: 'ON', incorporation: 'bc' }, '', 'pipeda holdco'],
    [charity, 'Issue donation receipts', 'pipeda charities charity-records'],
    [{ kind: 'nonprofit', incorporation: 'federal' }, '', 'pipeda cnca'],
    [{ ...bcCompany, kind: 'nonprofit' }, '', 'bc-pipa bc-societies pipeda'],
    [{ kind: 'nonprofit' }, '', 'pipeda npo'],
    [{ kind: 'registered-charity' }, '', 'pipeda'],
    [{ kind: 'family' }, 'We had a data breach incident', 'pipeda pipeda-breach'],
    [
      { kind: 'business', province: 'BC' },
      'Hiring a new employee and payroll records',
      'bc-pipa pipeda bc-employment',
    ],
    [{}, 'incorporation of a company', 'pipeda cbca holdco'],
    [{}, 'reporting entity obligations', 'pipeda fintrac charity-records'],
    [
      { kind: 'public-body', province: 'AB' },
      'school district records',
      'pipeda bc-foippa charity-records',
    ],
    [{ kind: ' Sole-Proprietorship ' }, 'Send the spring newsletter by email', 'pipeda sole casl'],
    [{}, 'Review our mechanisms', 'pipeda casl'],
  ];
  for (const [organization, task, ids] of cases) {
    assert.deepEqual(
      selectCanadianLaws({ organization, task }).map((entry) => entry.id),
      ids.split(' ').map((id) => `ca-${id}`),
      `${JSON.stringify(organization)} ${task}`,
    );
  }
});

test('the source pack carries one to three laws as evidence, whatever the limit and the record', () => {
  const [first, ...others] = legalSourcePack({ province: 'BC' }, '', 0);
  const entry = CANADIAN_LAW_ENTRIES.find(({ id }) => id === 'ca-bc-pipa');
  assert.deepEqual(others, []);
  assert.deepEqual(first, {
    id: 'ca-bc-pipa',
    title: 'British Columbia Personal Information Protection Act',
    content: entry?.text,
    sourceUrl: entry?.url,
    sourceType: 'public-canadian-law',
    jurisdiction: 'bc-private',
    verificationDate: '2026-11-19',
  });
  assert.equal(legalSourcePack({ kind: 'corporation' }, 'privacy breach records', 99).length, 3);
  assert.equal(legalSourcePack(null, undefined, Number.NaN).length, 1);
});

test('legal details count only in their exact form', () => {
  assert.deepEqual(
    legalProfile({
      kind: 'constructor',
      province: 'bc',
      incorporation: 'BC',
      charityRegistrationVerified: 'true',
      commercialActivity: 1,
      legalStatusVerified: true,
    }),
    {
      entityType: 'unknown',
      province: 'unknown',
      incorporation: 'unknown',
      charityRegistrationVerified: false,
      commercialActivity: false,
      federallyRegulated: false,
      legalStatusVerified: true,
    },
  );
});

const firstWords = (organization: object) =>
  legalApplicabilityWarnings(organization).map((warning) => warning.split(' ')[0]);

test('warnings name what is still unconfirmed', () => {
  assert.deepEqual(firstWords({ kind: 'corporation' }), ['Organization', 'Operating', 'Federal']);
  assert.deepEqual(firstWords({ kind: 'registered-charity' }), [
    'Organization',
    'Operating',
    'Non-profit',
  ]);
  assert.deepEqual(firstWords({ kind: 'group', province: 'BC', legalStatusVerified: true }), []);
});
