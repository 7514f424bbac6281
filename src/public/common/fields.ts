/** Named values that nothing has checked yet. */
export type Fields = Readonly<Record<string, unknown>>;

/** The fields of a value from outside; one that is no object has none. */
export const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : {};

/** The entries of a value from outside; one that is no list has none. */
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

/** A value from outside where a text is expected; anything else counts as absent. */
export const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Whether an object from outside has no other fields than these. */
export const hasOnlyFields = (
  fields: Readonly<Record<string, unknown>>,
  names: readonly string[],
): boolean => Object.keys(fields).every((name) => names.includes(name));

const DEEPEST_VALUE = 500;

/**
 * Whether every device can write a value out again. Reading takes lists within lists of any depth,
 * but writing them fails, and a device that took in such a value could save nothing any more.
 */
export const canBeWritten = (value: unknown, levels = DEEPEST_VALUE): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (levels > 0 && Object.values(value).every((inner) => canBeWritten(inner, levels - 1)));
