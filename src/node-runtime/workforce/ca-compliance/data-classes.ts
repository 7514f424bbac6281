/** Classes whose data may not even be the subject of a task. */
const RESTRICTED_CLASSES = [
  'restricted',
  'youth',
  'medical',
  'personnel',
  'financial',
  'beneficial-owner',
  'credentials',
] as const;

export const DATA_CLASSES = Object.freeze([
  'public',
  'internal',
  'confidential',
  ...RESTRICTED_CLASSES,
] as const);

type DataClass = (typeof DATA_CLASSES)[number];

export const normalizeDataClass = (value: unknown): DataClass | 'unclassified' =>
  DATA_CLASSES.find((known) => known === value) ?? 'unclassified';

/** Data that nobody has classified counts as protected. */
export const isProtectedData = (value: unknown): boolean =>
  value !== 'public' && value !== 'internal';

export const isRestrictedData = (value: unknown): boolean =>
  RESTRICTED_CLASSES.some((restricted) => restricted === value);
