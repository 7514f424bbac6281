import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyVESKInternalWork } from '../../node-runtime/common/internal-work-policy.js';

const ALLOWED = 'INTERNAL_WORK_ALLOWED';
const PLAN_ONLY = 'DELEGATE_INTERNAL_PLAN_ONLY_NO_EXTERNAL_EFFECT';
const PROTECTED = 'PROTECTED_SOURCE_MUST_USE_PRIVATE_WORKFLOW';

test('secrets and protected records stay out of shared work, outside effects out of plans', () => {
  const pem = ['-----BEGIN', 'RSA', 'PRIVATE KEY-----'].join(' ');
  const cases: readonly (readonly [objective: string, reason: string])[] = [
    ['Review how we choose a password', ALLOWED],
    ['Sign in with password: "hunter22" first', PROTECTED],
    ['Sign in with password: hunt', ALLOWED],
    ['Call the service with API-Key=abc123', PROTECTED],
    ['Use {bearer token: abcdef} for it', PROTECTED],
    [`Store this for us ${pem}`, PROTECTED],
    [`Store this for us ${pem.toLowerCase()}`, ALLOWED],
    ['His SIN: 123-456 789 is on file', PROTECTED],
    ['The basin 123 456 789 is full', ALLOWED],
    ['Send the medical chart to the clinic', PROTECTED],
    ['Please share the medical charts', PROTECTED],
    ['Audit who may open the medical chart', ALLOWED],
    ['Write down the raw customer passwords', PROTECTED],
    ['Publish the newsletter on Friday', PLAN_ONLY],
    ['Draft the newsletter; do not publish it', ALLOWED],
    [`Say no to ${'long '.repeat(15)}plans, then publish`, PLAN_ONLY],
    ['We say no\nand then publish the news', PLAN_ONLY],
    ['Compare the payment providers', ALLOWED],
  ];
  for (const [objective, reason] of cases) {
    assert.equal(classifyVESKInternalWork(objective).reason, reason, objective);
  }
  assert.deepEqual(classifyVESKInternalWork('Draft the newsletter; do not publish it'), {
    schema: 'krt.telk.internal-work-policy.v1',
    safeForSharedAssignment: true,
    sensitiveDataPresent: false,
    protectedRecordEffect: false,
    externalEffectMentioned: true,
    requiresSeparateEffectAuthority: false,
    internalPlanningAllowed: true,
    reason: ALLOWED,
  });
  for (const objective of ['x'.repeat(11), 'x'.repeat(901), undefined]) {
    assert.throws(() => classifyVESKInternalWork(objective), {
      status: 400,
      message: 'Concrete work objective required',
    });
  }
});
