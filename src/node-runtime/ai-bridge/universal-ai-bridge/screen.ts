// Recognizes texts that should not be sent to a provider. It catches mistakes, and won't stop
// somebody who means to get around it.

const SENSITIVE: readonly RegExp[] = [
  /\b(?:passwords?|private\s+keys?|client\s+secrets?|bearer\s+token)\b/i,
  /\b(?:social\s+insurance\s+number|health\s+record|credit\s+card\s+number)\b/i,
  /\bchild(?:ren)?['’]?s\s+(?:medical|address|phone)\b/i,
  /-----BEGIN [\w ]*PRIVATE KEY-----/i,
  /\bsk-[\w-]{16,}\b/i,
];
const PHONE_NUMBER = /\b\d{3}[-. ]\d{3}[-. ]\d{4}\b/;

export const isSensitive = (text: string): boolean => SENSITIVE.some((rule) => rule.test(text));

/** Nobody has consented to the exact text of an employee's task, so the check is stricter. */
export const isSensitiveTask = (text: string): boolean =>
  isSensitive(text) || PHONE_NUMBER.test(text);
