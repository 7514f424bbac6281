import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createScoutsFormLibrary } from '../../../public/packs/scouts/scouts-form-library/library.js';
import {
  isScoutsWorkspace,
  SCOUTS_FORM_LIBRARY,
  SCOUTS_FORM_SOURCES,
  scoutsTemplateById,
} from '../../../public/packs/scouts/scouts-form-library.js';

const GROUP = { id: '5f0c2a4e-8a55-4a7e-9d53-0b6a3c1f7e21', name: '1st Kestrelford Scouts' };
const DRAFT = { title: 'Camp  (winter) plan!', source: 'aaf', headings: ' Route | | Fire ' };

const build = (
  rows: Parameters<typeof createScoutsFormLibrary>[0]['table'][number]['rows'],
  { category = 'Youth programs', sources = SCOUTS_FORM_SOURCES } = {},
) => createScoutsFormLibrary({ table: [{ category, rows }], sources, group: GROUP });

const elsewhere = (aaf: string) => ({ sources: { ...SCOUTS_FORM_SOURCES, aaf } });

test('a draft gets a worksheet for the configured group, and nothing else does', () => {
  const [draft, form] = build([
    { ...DRAFT, note: 'Not an approval.' },
    { title: 'Form', source: 'aaf', mode: 'official' },
  ]);
  assert.equal(draft?.id, 'scouts-camp-winter-plan');
  assert.equal(draft.organizationId, GROUP.id);
  assert.deepEqual(draft.fields, ['Route', 'Fire']);
  const worksheet = draft.body ?? '';
  assert.match(worksheet, /^# Camp {2}\(winter\) plan!\n\n\*\*Wovent preparation worksheet/);
  assert.match(worksheet, /\n\nOrganization: 1st Kestrelford Scouts\n\n/);
  assert.ok(
    worksheet.includes(
      'Reviewed as of: [ ]\n\n## Route\n[Adult to verify / complete]\n\n\n' +
        '## Fire\n[Adult to verify / complete]\n\n\n## Required independent verification\n\n- [ ] ',
    ),
  );
  assert.ok(worksheet.endsWith('\n\nPreparation note: Not an approval.'));
  assert.equal(form?.body, null);
  assert.equal(form.role, 'Corra');
});

test('a table that breaks a rule does not load', () => {
  const cases: [string, () => unknown][] = [
    ['Unverified source index constructor', () => build([{ ...DRAFT, source: 'constructor' }])],
    [
      'Duplicate Scouts template ID scouts-camp-winter-plan',
      () => build([DRAFT, { ...DRAFT, title: 'Camp winter plan' }]),
    ],
    ['Unknown Scouts template category', () => build([DRAFT], { category: 'Camps' })],
    ['Unsupported Scouts form mode', () => build([{ ...DRAFT, mode: 'public' }])],
    [
      'Invalid prepared Scouts worksheet scouts-camp-winter-plan',
      () => build([{ ...DRAFT, headings: ' | ' }]),
    ],
    [
      'Invalid prepared Scouts worksheet scouts-camp-winter-plan',
      () => build([{ ...DRAFT, note: 'x'.repeat(6500) }]),
    ],
    [
      'Prescribed or restricted form content cannot be cloned',
      () => build([{ ...DRAFT, mode: 'restricted' }]),
    ],
    ['Untrusted source URL', () => build([DRAFT], elsewhere('https://www.scouts.ca.evil.test/'))],
    ['Untrusted source URL', () => build([DRAFT], elsewhere('http://www.scouts.ca/'))],
  ];
  for (const [message, attempt] of cases) assert.throws(attempt, { message });
});

test('the library is found by id, and only in the scout group’s own workspace', () => {
  const example = scoutsTemplateById('scouts-adventure-application-form-worked-example');
  assert.equal(example?.title, 'Adventure Application Form — worked example');
  assert.equal(scoutsTemplateById('constructor'), null);
  assert.equal(SCOUTS_FORM_LIBRARY.length, 105);

  assert.equal(isScoutsWorkspace(GROUP, GROUP), true);
  assert.equal(isScoutsWorkspace({ ...GROUP, name: '1st Kestrelford scouts' }, GROUP), false);
  assert.equal(isScoutsWorkspace({ ...GROUP, id: '' }, GROUP), false);
  assert.equal(isScoutsWorkspace(undefined, GROUP), false);
  const unset = { id: '', name: '' };
  assert.equal(isScoutsWorkspace(unset, unset), false);
});
