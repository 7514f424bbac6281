// Checks a task before it becomes an assignment that the whole AI workforce can read. Secrets and
// protected records are refused. Acts with effects outside the organization, such as a payment, may
// be planned in an assignment but not carried out.

import { refusal } from './refusal.js';

export const VESK_INTERNAL_WORK_POLICY_SCHEMA = 'krt.telk.internal-work-policy.v1';

export type InternalWorkVerdict = ReturnType<typeof classifyVESKInternalWork>;

const SECRETS = [
  /(?:^|[\s,{])(?:password|passwd|client_secret|api[_-]?key|private[_-]?key|bearer[_ ]?token)\s*[:=]\s*["']?[^\s"'{}]{5,}/i,
  /-----BEGIN (?:RSA |EC |OPENSSH )?PRIVATE KEY-----/,
  /\b(?:social insurance number|SIN)\s*[:#-]?\s*\d{3}[ -]?\d{3}[ -]?\d{3}\b/i,
];

/**
 * Each pair matches a kind of protected content and the verbs that would pass it on. Only a text
 * with both is refused.
 */
const PROTECTED_EFFECTS = [
  [
    /\b(?:full patient record|medical chart|private youth record|child safeguarding report|payroll identity file|employee medical record|customer bank statement)/i,
    /\b(?:copy|upload|send|share|export|publish|include|reproduce|transmit|summarize contents of)\b/i,
  ],
  [
    /\b(?:confidential|private|raw)\s+(?:(?:client|employee|customer)\s+)?(?:credentials?|passwords?)\b/i,
    /\b(?:prepare|create|write|include|upload|send|share)\b/i,
  ],
] as const;

const OUTSIDE_EFFECT =
  /\b(?:pay|transfer funds|move money|make a purchase|submit tax|file taxes|send (?:an? )?email|send a message|publish|post publicly|deploy to production|release to customers|(?:fire|terminate) (?:an? )?employee|change payroll|book (?:a|the) meeting externally)\b/i;

const FORBIDDEN_EFFECT =
  /\b(?:no|never|without|do not|don't|cannot|must not|prohibit|prevent)\b.{0,75}\b(?:pay|transfer|purchase|email|publish|deploy|release|fire|terminate|send)\b/i;

export function classifyVESKInternalWork(objective: unknown) {
  if (typeof objective !== 'string' || objective.length < 12 || objective.length > 900) {
    throw refusal(400, 'Concrete work objective required');
  }
  const has = (pattern: RegExp): boolean => pattern.test(objective);
  const sensitiveDataPresent = SECRETS.some(has);
  const protectedRecordEffect = PROTECTED_EFFECTS.some(([named, used]) => has(named) && has(used));
  const safe = !sensitiveDataPresent && !protectedRecordEffect;
  const externalEffectMentioned = has(OUTSIDE_EFFECT);
  const requiresSeparateEffectAuthority = externalEffectMentioned && !has(FORBIDDEN_EFFECT);
  let reason = 'INTERNAL_WORK_ALLOWED';
  if (requiresSeparateEffectAuthority) reason = 'DELEGATE_INTERNAL_PLAN_ONLY_NO_EXTERNAL_EFFECT';
  if (!safe) reason = 'PROTECTED_SOURCE_MUST_USE_PRIVATE_WORKFLOW';
  return {
    schema: VESK_INTERNAL_WORK_POLICY_SCHEMA,
    safeForSharedAssignment: safe,
    sensitiveDataPresent,
    protectedRecordEffect,
    externalEffectMentioned,
    requiresSeparateEffectAuthority,
    internalPlanningAllowed: safe,
    reason,
  };
}
