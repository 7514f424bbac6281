/**
 * The one JSON text of a value, whatever the order of its keys: keys sorted by UTF-16 code unit and
 * no blanks. `refuse` is asked about every value that JSON cannot hold and makes the caller's error.
 */
export function canonicalJson(value: unknown, refuse: (value: unknown) => Error): string {
  if (Array.isArray(value)) {
    return `[${Array.from(value, (entry) => canonicalJson(entry, refuse)).join(',')}]`;
  }
  if (typeof value === 'object' && value !== null) {
    const fields = Object.keys(value)
      .sort()
      .map((name) => `${JSON.stringify(name)}:${canonicalJson(Reflect.get(value, name), refuse)}`);
    return `{${fields.join(',')}}`;
  }
  const isJson =
    value === null ||
    typeof value === 'string' ||
    typeof value === 'boolean' ||
    Number.isFinite(value);
  if (!isJson) throw refuse(value);
  return JSON.stringify(value);
}
