import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseCsv } from '../../public/documents/sheets/spreadsheet-engine/csv.js';
import { asCsv, findTemplate, templateRows } from '../../public/documents/wovent-templates.js';

const shopping = findTemplate('shopping');
const HEADER =
  '"Item","Quantity","Unit","Estimated Unit Price (CAD)","Estimated Total (CAD)","Buyer","Status"\r\n';

test('a shopping sheet is filled from records, with defaults for a missing quantity, unit or cost', () => {
  const rows = templateRows(shopping, [
    { values: { title: 'Rope', quantity: '3', unit: 'coil', estimatedCost: '2.5', owner: 'Ana' } },
    { values: { title: 'Tape', quantity: '', estimatedCost: 4, status: 'open' } },
    { values: { title: 'Tarp', estimatedCost: 'about 20' } },
    {},
  ]);
  assert.deepEqual(rows, [
    ['Rope', '3', 'coil', '2.5', '7.50', 'Ana', ''],
    ['Tape', '1', 'each', '4', '4.00', '', 'open'],
    ['Tarp', '1', 'each', 'about 20', '', '', ''],
    ['', '1', 'each', '0', '0.00', '', ''],
  ]);
  assert.deepEqual(templateRows(findTemplate('minutes'), [{}]), []);
  assert.deepEqual(templateRows(null, [{}]), []);
});

test('a budget row has the cost of all pieces, and no category when the record has none', () => {
  const rows = templateRows(findTemplate('budget'), [
    { values: { title: 'Chairs', quantity: '3', unit: 'each', estimatedCost: '40' } },
    { values: { title: 'Hall', unit: 'Rent', estimatedCost: '250' } },
  ]);
  assert.deepEqual(
    rows.map((row) => row.slice(0, 3)),
    [
      ['', 'Chairs', '120.00'],
      ['Rent', 'Hall', '250.00'],
    ],
  );
});

test('CSV keeps quotes, commas and line breaks inside their cell', () => {
  assert.equal(asCsv(shopping), HEADER);
  assert.equal(
    asCsv(shopping, [{ values: { title: '2" pipe,\nsteel', quantity: 0 } }]),
    `${HEADER}"2"" pipe,\nsteel","0","each","0","0.00","",""\r\n`,
  );
  assert.throws(() => asCsv(findTemplate('minutes')), { message: 'Not a sheet template' });
});

test('what a member typed never becomes a formula in the export, and numbers stay numbers', () => {
  const exported = (title: string) => parseCsv(asCsv(shopping, [{ values: { title } }]))[1]?.[0];
  for (const text of [
    '=HYPERLINK("x")',
    '+1+1',
    '-2+A1',
    '@SUM(A1)',
    '\t=1',
    '\r=1',
    '-',
    '-1\n',
  ]) {
    assert.equal(exported(text), `'${text}`);
  }
  // Programs of some countries take the semicolon for the separator.
  const row = { title: 'Rope', unit: "m;=cmd|'/C calc'!A0;" };
  assert.equal(parseCsv(asCsv(shopping, [{ values: row }]), 2, ';')[1]?.[1], " =cmd|'/C calc'!A0");
  for (const text of ['-5', '+2.50', '-.5', '-1e3', 'a=b']) assert.equal(exported(text), text);
});

test('a starter template is found by its own id, with the blanks that its lists need', () => {
  assert.equal(findTemplate('constructor'), null);
  // Editors strip blanks at the end of a line.
  const minutes = findTemplate('minutes');
  assert.ok(minutes?.kind === 'document' && minutes.body.includes('\n1. \n2. \n\n## Discussion'));
});
