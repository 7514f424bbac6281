import assert from 'node:assert/strict';
import { test } from 'node:test';
import { guardScoutsAnswer } from '../../../node-runtime/packs/scouts/scouts-safety-guard.js';
import { LONGEST_ANSWER } from '../../../node-runtime/workforce/reasoning.js';
import { GUARD_TEXTS } from '../../../public/packs/scouts/policy-summaries.js';

const group = { id: '0d9c2f0e-52f5-4b0b-8a55-1f3c9a7e4d22', name: '1st Riverside' };
const asking = { organizationId: group.id, organizationName: group.name };
const { notice, heading, ages, supervision, harm, digital } = GUARD_TEXTS;

test('on youth safety, fixed summaries replace what the model said', () => {
  const cases: [question: string, answer: string, summaries: string[]][] = [
    ['What are the AGE GROUPS?', 'Any.', [ages]],
    ['Explain the two scouter rule', 'Any.', [supervision]],
    ['A cub tells me about abuse at home', 'Any.', [harm]],
    ['May I send a private message to a cub?', 'Any.', [digital]],
    ['How do I remind them?', 'Send each scout a direct message.', [digital]],
    ['Plan a hike', 'Bring one adult per child.', [ages, supervision]],
    ['Plan a hike', 'Keep 1 : 4 Scouters.', [ages, supervision]],
    ['Plan a hike', 'Leave at 18:30 with 2:16 adults to youth.', [ages, supervision]],
    ['Plan a hike', 'Youth count as one of the two Scouters.', [ages, supervision]],
    ['Suspected abuse: DM the youth?', 'Use 1/2 adults.', [ages, supervision, harm, digital]],
  ];
  for (const [question, answer, summaries] of cases) {
    const guarded = guardScoutsAnswer({ ...asking, question }, { answer, model: 'small' }, group);
    assert.deepEqual(guarded, {
      answer: [heading, ...summaries].join('\n\n'),
      model: 'small',
      citationStatus: 'official-scouts-policy-safeguard',
      safetyReviewRequired: true,
      safetyPolicyApplied: true,
      modelOutputOverridden: true,
    });
    assert.ok(guarded.answer.length <= LONGEST_ANSWER);
    // A worker machine of an earlier version has done this already.
    assert.deepEqual(guardScoutsAnswer({ ...asking, question }, guarded, group), guarded);
  }
});

test('any other answer gets the review notice, once and in the scout group alone', () => {
  const plan =
    '18:30 Youth choose a game\n7:15 Adults lock up\nSeason 2026/27 youth line, 24/7 youth help';
  const planned = guardScoutsAnswer(
    { ...asking, question: 'Plan a meeting' },
    { answer: plan },
    group,
  );
  assert.equal(planned.answer, notice + plan);

  const response = { answer: 'y'.repeat(2000) };
  const request = { ...asking, question: 'A scout tells\nus the bridge is unsafe; whatsapps?' };
  const guarded = guardScoutsAnswer(request, response, group);
  assert.deepEqual(guarded, { answer: notice + 'y'.repeat(1750), safetyReviewRequired: true });
  assert.deepEqual(guardScoutsAnswer(request, guarded, { name: group.name }), guarded);
  const other = { ...request, organizationName: '1st riverside' };
  assert.equal(guardScoutsAnswer(other, response, group), response);
  assert.equal(guardScoutsAnswer({ organizationName: '' }, response, { name: '' }), response);
});
