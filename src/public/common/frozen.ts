// Tables that pages and node share are constants of the process: nobody may change them by accident.

/** Freezes plain data, the value itself and everything it holds, and returns it. */
export function deepFreeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) value.forEach(deepFreeze);
  // `Object.values` takes several times as long for what has just been parsed.
  else for (const field in value) deepFreeze(value[field]);
  return Object.freeze(value);
}
