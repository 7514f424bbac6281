import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  FORM_TEMPLATES,
  getFormTemplate,
  validateForm,
} from '../../public/documents/forms/form-catalog.js';

test('the catalog holds its templates in their categories, and nobody can change them', () => {
  const counts = new Map<string, number>();
  for (const template of FORM_TEMPLATES) {
    const { id, category, kind, fields } = template;
    counts.set(`${category}: ${kind}`, (counts.get(`${category}: ${kind}`) ?? 0) + 1);
    assert.equal(getFormTemplate(id), template, 'ids are distinct');
    assert.equal(fields[0]?.id, 'name');
    assert.equal(new Set(fields).size, fields.length, `${id} asks for nothing twice`);
    for (const part of [template, fields, ...fields, ...fields.map(({ options }) => options)]) {
      assert.ok(Object.isFrozen(part), id);
    }
  }
  assert.deepEqual(
    [...counts],
    [
      ['Family & home: household', 12],
      ['Nonprofit & Scouts: volunteer', 16],
      ['Business & departments: business', 30],
      ['Community & events: community', 8],
    ],
  );
});

test('stored forms find their template and their fields by ids that never change', () => {
  const incident = getFormTemplate('incident-report-adult-demo-only-');
  assert.equal(incident?.title, 'Incident report (adult demo only)');
  assert.equal(getFormTemplate('incident-report-adult-demo-only'), undefined);
  assert.equal(getFormTemplate('constructor'), undefined);
  assert.deepEqual(getFormTemplate('supplier-evaluation')?.fields, [
    { id: 'name', label: 'Name', type: 'text', required: true, options: [] },
    { id: 'contact_email', label: 'Contact email', type: 'email', required: false, options: [] },
    {
      id: 'estimated_cost_cad',
      label: 'Estimated cost CAD',
      type: 'number',
      required: false,
      options: [],
    },
    {
      id: 'risk_level',
      label: 'Risk level',
      type: 'select',
      required: false,
      options: ['Low', 'Medium', 'High', 'Critical'],
    },
    {
      id: 'decision',
      label: 'Decision',
      type: 'select',
      required: false,
      options: ['Pending', 'Approved', 'Declined', 'Requires changes'],
    },
  ]);
});

test('a form is refused for a missing name, a number that is none and a broken address', () => {
  const template = getFormTemplate('supplier-evaluation');
  assert.ok(template);
  const problems = (values: Record<string, string>) => validateForm(template, values);

  assert.deepEqual(problems({ name: ' ', contact_email: 'ana@', estimated_cost_cad: '12abc' }), [
    'Name is required',
    'Contact email must be a valid email',
    'Estimated cost CAD must be numeric',
  ]);
  assert.deepEqual(problems({}), ['Name is required']);
  for (const cost of ['', '  ', '1e3', '0x10', '-.5', '5.']) {
    assert.deepEqual(problems({ name: 'A', estimated_cost_cad: cost }), [], cost);
  }
  for (const cost of ['Infinity', '1,000', '$5', '1 2', '-0x10']) {
    assert.equal(problems({ name: 'A', estimated_cost_cad: cost }).length, 1, cost);
  }
  for (const email of ['', 'a@b.c', "o'neil+camp@mail.example.org"]) {
    assert.deepEqual(problems({ name: 'A', contact_email: email }), [], email);
  }
  for (const email of ['a@b', 'a@@b.c', 'a b@c.d', 'a@b.', '@b.c', ' a@b.c']) {
    assert.equal(problems({ name: 'A', contact_email: email }).length, 1, email);
  }
});
