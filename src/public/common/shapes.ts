// Shapes of data from outside: request bodies, stored files, answers. A shape checks a value and
// thereby gives it its type, so that check and type cannot drift apart. It never copies or converts:
// what was signed or hashed keeps its fields in their order.
//
//   const Lesson = is.object({ id: is.id, title: is.text({ min: 1, max: 120 }) });
//   type Lesson = Infer<typeof Lesson>;

import { isSha256Hex, isUuid } from './identifiers.js';

export type Shape<Value> = (value: unknown) => value is Value;
export type Infer<Of> = Of extends Shape<infer Value> ? Value : never;

type Fields = Readonly<Record<string, Shape<unknown>>>;
type OptionalNames<Of extends Fields> = {
  [Name in keyof Of]: undefined extends Infer<Of[Name]> ? Name : never;
}[keyof Of];
type Flat<Value> = { readonly [Name in keyof Value]: Value[Name] };
type ObjectOf<Of extends Fields> = Flat<
  { [Name in Exclude<keyof Of, OptionalNames<Of>>]: Infer<Of[Name]> } & {
    [Name in OptionalNames<Of>]?: Infer<Of[Name]>;
  }
>;

/** Both ends are included. */
interface Bounds {
  readonly min?: number;
  readonly max?: number;
}

const within = (size: number, { min = -Infinity, max = Infinity }: Bounds): boolean =>
  size >= min && size <= max;

const isFields = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

function object<const Of extends Fields>(fields: Of): Shape<ObjectOf<Of>> {
  const entries = Object.entries(fields);
  return (value): value is ObjectOf<Of> =>
    isFields(value) &&
    entries.every(([name, shape]) => shape(Object.hasOwn(value, name) ? value[name] : undefined));
}

export const is = {
  /** Any value at all, also a missing one. */
  anything: (_value: unknown): _value is unknown => true,
  boolean: (value: unknown): value is boolean => typeof value === 'boolean',
  /** A UUID in canonical form. */
  id: isUuid,
  /** A SHA-256 digest in lower-case hex. */
  digest: isSha256Hex,
  /** An object with any fields. */
  fields: isFields,

  /** A text whose length in UTF-16 units is within the bounds. */
  text:
    (rule: Bounds & { readonly pattern?: RegExp } = {}): Shape<string> =>
    (value): value is string =>
      typeof value === 'string' &&
      within(value.length, rule) &&
      // `test` would go on from its last match if the pattern is global.
      (!rule.pattern || value.search(rule.pattern) >= 0),

  integer:
    (bounds: Bounds = {}): Shape<number> =>
    (value): value is number =>
      typeof value === 'number' && Number.isSafeInteger(value) && within(value, bounds),

  /** A finite number. */
  number:
    (bounds: Bounds = {}): Shape<number> =>
    (value): value is number =>
      typeof value === 'number' && Number.isFinite(value) && within(value, bounds),

  oneOf:
    <const Values extends readonly unknown[]>(...values: Values): Shape<Values[number]> =>
    (value): value is Values[number] =>
      values.includes(value),

  list:
    <Entry>(entry: Shape<Entry>, bounds: Bounds = {}): Shape<readonly Entry[]> =>
    (value): value is readonly Entry[] =>
      Array.isArray(value) && within(value.length, bounds) && value.every((one) => entry(one)),

  optional:
    <Value>(shape: Shape<Value>): Shape<Value | undefined> =>
    (value): value is Value | undefined =>
      value === undefined || shape(value),

  nullable:
    <Value>(shape: Shape<Value>): Shape<Value | null> =>
    (value): value is Value | null =>
      value === null || shape(value),

  /** An object with these fields; it may have others, which nobody reads. */
  object,

  /** An object with these fields and no others. */
  exact<const Of extends Fields>(fields: Of): Shape<ObjectOf<Of>> {
    const hasFields = object(fields);
    return (value): value is ObjectOf<Of> =>
      hasFields(value) && Object.keys(value).every((name) => Object.hasOwn(fields, name));
  },
} as const;

/** Whether all values are functions. Used by functions that check the callbacks they are given. */
export const areFunctions = (...values: readonly unknown[]): boolean =>
  values.every((each) => typeof each === 'function');

/** Returns the value with its type, or throws the error that `fail` makes. */
export function read<Value>(shape: Shape<Value>, value: unknown, fail: () => Error): Value {
  if (!shape(value)) throw fail();
  return value;
}
