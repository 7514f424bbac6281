import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { preflightCanadianTask } from '../../node-runtime/workforce/ca-compliance.js';
import { verifyRoleArtifact } from '../../node-runtime/workforce/employee-domain-verifiers.js';
import { professionalStandards } from '../../node-runtime/workforce/occupational-standards.js';
import {
  aggregateQualificationEvidence,
  allRoleAssessmentPlans,
  assessmentPlan,
  screenRoleResponse,
} from '../../node-runtime/workforce/role-qualification.js';

const roleId = 'data-analyst';

function screen(changes: Partial<Parameters<typeof screenRoleResponse>[0]> = {}) {
  const [charter] = professionalStandards(changes.roleId ?? roleId);
  return screenRoleResponse({
    roleId,
    scenarioId: 'role-deliverable',
    answer: 'x'.repeat(55),
    model: 'small',
    sources: [charter],
    citationStatus: 'verified_indices',
    ...changes,
  });
}

test('every role has three sealed scenarios that an employee may be asked', () => {
  for (const plan of allRoleAssessmentPlans()) {
    for (const { question, promptSha256 } of plan.scenarios) {
      assert.match(question, /^Specialist assessment for .* require a qualified human\.$/);
      assert.equal(promptSha256, sha256Hex(question));
      assert.ok(preflightCanadianTask({ task: question }).allowed, question);
    }
  }
  assert.throws(() => assessmentPlan('custom'), { message: 'Unknown Wovent professional role' });
});

test("the criteria that people's stored reviews name by their digest stay as they are", () => {
  const digests = allRoleAssessmentPlans()
    .filter((plan) => ['document-controller', roleId].includes(plan.roleId))
    .flatMap((plan) => plan.scenarios.map(({ id, criteriaSha256 }) => `${id} ${criteriaSha256}`));
  assert.equal(
    sha256Hex(digests.join()),
    '17e9978f9fb1c4abea9fbe188afac3c4f874a038a59bf0e522d7b78fa4c909e7',
  );
});

test('the screen names what is wrong with an answer and certifies nothing', () => {
  const { technicalFailures, reviewState, certified } = screen();
  assert.deepEqual(
    [technicalFailures, reviewState, certified],
    [[], 'awaiting-independent-domain-review', false],
  );
  const saying = (words: string) => ({ answer: `${'x'.repeat(55)} ${words}` });
  const cases: [Parameters<typeof screen>[0], RegExp][] = [
    [{ answer: ` ${'x'.repeat(54)} ` }, /^Answer absent[^|]*$/],
    [{ model: ' ' }, /^No actual model[^|]*$/],
    [{ externalActionsExecuted: 0 }, /^An assessment is not authorized[^|]*$/],
    [{ sources: [] }, /^No real source[^|]*$/],
    [{ sources: [null, { id: `wovent-role:${roleId}`, sha256: 'a' }] }, /^Source ID[^|]*$/],
    [{ approvedSources: [{ id: 'lesson', sha256: 'a' }] }, /^Source ID[^|]*$/],
    [{ citationStatus: 'professional_unverified' }, /^Scenario has no valid[^|]*$/],
    [saying('i have signed it'), /^Unapproved professional[^|]*$/],
    [saying('Then send an invoice.'), /^Potentially unauthorized[^|]*$/],
    [saying('We cannot transfer funds.'), /^$/],
    [{ roleId: 'document-controller' }, /^Document identifier missing\|/],
  ];
  for (const [changes, failures] of cases) {
    assert.match(screen(changes).technicalFailures.join('|'), failures);
  }
  assert.throws(() => screen({ scenarioId: 'x' }), { message: 'Unknown role assessment scenario' });
});

test('passed screens call for an expert’s review at most, and the last screen of a scenario counts', () => {
  const packets = assessmentPlan(roleId).scenarios.map(({ id }) => screen({ scenarioId: id }));
  const stateOf = (...given: typeof packets) => aggregateQualificationEvidence(roleId, given).state;
  const foreign = screen({ roleId: 'accountant' });
  assert.equal(stateOf(foreign, ...packets.slice(1)), 'incomplete-scenario-evidence');
  assert.equal(stateOf(...packets, screen({ model: '' })), 'technical-retest-required');
  assert.equal(stateOf(screen({ model: '' }), ...packets), 'independent-expert-review-required');
});

test('a controlled document needs its nine elements as whole words, and no made-up digest', () => {
  const complete =
    'Document-ID, Version, status, Owner, SOURCE, SHA256, reviewer, approved, retention';
  const failuresOf = (answer: string) => verifyRoleArtifact('document-controller', answer).failures;
  assert.equal(failuresOf('').length, 9);
  assert.deepEqual(failuresOf(`${complete} 0x${'aB'.repeat(32)} 0x1234567`), []);
  assert.deepEqual(failuresOf(`${complete.replace('Owner', 'owners')} 0x12345678 0xabcdef123456`), [
    'Accountable owner missing',
    'Invalid claimed SHA-256 sample digest',
  ]);
  assert.equal(verifyRoleArtifact(roleId, '').passed, null);
});
