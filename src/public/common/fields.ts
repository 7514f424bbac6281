/** Named values that nothing has checked yet. */
export type Fields = Readonly<Record<string, unknown>>;

/** The fields of an unchecked value. Anything but an object has none. */
export const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : {};

/** The entries of an unchecked value. Anything but a list has none. */
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

/** The text in an unchecked value. Anything but a text counts as absent. */
export const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Whether an object from outside has no other fields than these. */
export const hasOnlyFields = (
  fields: Readonly<Record<string, unknown>>,
  names: readonly string[],
): boolean => Object.keys(fields).every((name) => names.includes(name));

const DEEPEST_VALUE = 500;

/**
 * Whether every device can turn a value into JSON again. `JSON.parse` accepts lists nested to any
 * depth, but `JSON.stringify` fails on very deep ones, and a device that had accepted such a value
 * could save nothing any more.
 */
export function canBeWritten(value: unknown, levels = DEEPEST_VALUE): boolean {
  if (typeof value !== 'object' || value === null) return true;
  if (levels === 0) return false;
  if (Array.isArray(value)) {
    for (const inner of value) if (!canBeWritten(inner, levels - 1)) return false;
    return true;
  }
  // The node asks this of every change that it opens. Of what has just been parsed, `Object.values` is slow to make a list.
  for (const field in value) {
    if (!canBeWritten((value as Fields)[field], levels - 1)) return false;
  }
  return true;
}
