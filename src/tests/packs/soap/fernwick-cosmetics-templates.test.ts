import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GMP } from '../../../public/packs/soap/fernwick-cosmetics-templates/definition.js';
import { make } from '../../../public/packs/soap/fernwick-cosmetics-templates/make.js';
import {
  countCosmeticTemplates,
  FERNWICK_COSMETIC_TEMPLATES,
  templateById,
} from '../../../public/packs/soap/fernwick-cosmetics-templates.js';

const DEFINITION = {
  number: '99',
  title: 'Mould Log',
  category: 'GMP & Quality',
  classification: GMP,
  fields: ['Mould', 'Date'],
} as const;

test('the numbered records are complete and found by their exact id', () => {
  assert.equal(countCosmeticTemplates(), 47);
  assert.deepEqual(
    FERNWICK_COSMETIC_TEMPLATES.map(({ id }) => id),
    Array.from({ length: 47 }, (_, index) => `fw-cos-${String(index + 1).padStart(2, '0')}`),
  );
  assert.match(templateById('fw-cos-21')?.title ?? '', /Scent Allocation/);
  assert.equal(templateById('FW-COS-21'), null);
  assert.equal(templateById('constructor'), null);
});

test('a record asks for its own data, names its sources and states its limits', () => {
  const usual = make(DEFINITION);
  assert.ok(
    usual.body.includes(
      '\n\n**Document reference:** FW-COS-99 / Rev. 0 — UNISSUED TEMPLATE\n\n' +
        '**Regulatory status:** Recommended GMP / safety record; not a universally',
    ),
  );
  assert.ok(
    usual.body.includes(
      '## Required data / working record\n\n- **Mould**: [complete from actual evidence]\n\n' +
        '- **Date**: [complete from actual evidence]\n\n## Verification and supporting evidence',
    ),
  );
  assert.equal(usual.sourceLinks.length, 2);
  assert.match(usual.body, /## Important limits\n\nThis is an original internal record/);

  const own = make({ ...DEFINITION, sources: ['gmp'], limits: 'Only a log.' });
  assert.ok(
    own.body.includes(
      `## Authoritative references\n\n- ${own.sourceLinks[0]}\n\n## Important limits\n\n` +
        'Only a log.\n\nDo not claim an actual regulatory filing',
    ),
  );
  assert.throws(() => make({ ...DEFINITION, fields: [] }), {
    message: 'Incomplete controlled template definition',
  });
});
