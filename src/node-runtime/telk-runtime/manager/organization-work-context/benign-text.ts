// Text that AI work may read. Nothing is ever redacted: one match withholds the whole record.

export const EMAIL_ADDRESS = /\b[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}\b/i;
export const TELEPHONE_NUMBER = /(?:\+?\d[\s\-.()]*){10,}/;
const MARKUP_TAG = /<\/?[a-z][^>]*>/i;

const SENSITIVE_WORD =
  /\b(?:confidential|protected|private|patient|medical|health record|diagnosis|prescription|payroll|salary|SIN|social insurance|passport|password|token|api[-\s]?key|secret|credit card|bank account|child(?:ren)?(?:'s)? personal|minor's personal|personnel record|membership address|access code|birth ?date|school records)\b/i;

const QUESTIONABLE = [SENSITIVE_WORD, EMAIL_ADDRESS, TELEPHONE_NUMBER, MARKUP_TAG];

/** The length comes first: on a long hostile text the patterns would hold up the whole node. */
export const isBenign = (text: string, longest: number): boolean =>
  text.length <= longest && !QUESTIONABLE.some((pattern) => pattern.test(text));
