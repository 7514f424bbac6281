// Keeps obviously confidential matters out of the log that all members read. It is a reminder for
// honest people, not a guard.

const PHRASES = [
  'social insurance number',
  'sin number',
  'personal bank account',
  'medical diagnosis',
  'patient record',
  'child.?s medical record',
  'private salary',
  'payroll record',
  'account password',
  'client secret',
  'secret api key',
];

const CONFIDENTIAL = new RegExp(`\\b(?:${PHRASES.join('|')})\\b`, 'is');

export const looksConfidential = (text: string): boolean => CONFIDENTIAL.test(text);
