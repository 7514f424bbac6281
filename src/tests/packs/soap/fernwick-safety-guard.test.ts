import assert from 'node:assert/strict';
import { test } from 'node:test';
import { safeText } from '../../../node-runtime/packs/soap/fernwick-safety-guard/safe-text.js';
import {
  guardFernwickAnswer,
  SAFE_TEXT,
} from '../../../node-runtime/packs/soap/fernwick-safety-guard.js';
import { LONGEST_ANSWER } from '../../../node-runtime/workforce/reasoning.js';

const client = { id: '7c1f0a52-3b1e-4c57-9d0a-6f2f6f1b8e11', name: 'Fernwick' };
const asking = { organizationId: client.id, organizationName: client.name };
const receipt = { answer: 'It is certified.', model: 'small', sourceHashes: ['a'] };

test("a model's words on the client's products never reach its members", () => {
  for (const question of ['Is the LABEL ready?', 'Is this password secure?', 'On curation']) {
    assert.deepEqual(guardFernwickAnswer({ ...asking, question }, receipt, client), {
      ...receipt,
      answer: SAFE_TEXT,
      sourceGuard: 'fernwick-fail-closed-regulated-product-source-v1',
      modelAnswerNotTreatedAsEvidence: true,
      manufacturingApproved: false,
      salesApproved: false,
      certificateVerificationPerformed: false,
    });
  }
  assert.throws(() => guardFernwickAnswer({ ...asking, question: 'soap' }, {}, client), {
    message: 'Invalid model answer receipt',
  });
});

test('other topics and other organizations pass untouched', () => {
  for (const request of [
    { ...asking, question: 'When do we meet?' },
    { ...asking, question: 'soap', organizationName: 'fernwick' },
    { ...asking, question: 'soap', organizationId: 'another' },
  ]) {
    assert.equal(guardFernwickAnswer(request, receipt, client), receipt);
  }
});

test('the controlled text invents no counts, and keeps its disclaimer whatever is supplied', () => {
  assert.equal(safeText({}).match(/no counts are recorded/g)?.length, 4);
  const long = '12 entries\n\n'.repeat(100);
  const text = safeText({
    FERNWICK_INVENTORY_COUNTS: long,
    FERNWICK_DOCUMENT_COUNTS: long,
    FERNWICK_FORMULATION_COUNTS: long,
    FERNWICK_SCENT_LAB_COUNTS: long,
  });
  assert.match(text, /Inventory: 12 entries/);
  assert.equal(text.split('\n\n').length, 10);
  assert.ok(text.length <= LONGEST_ANSWER, String(text.length));
});
