// Tables that pages and node share are constants of the process: nobody may change them by accident.

/** Freezes plain data, the value itself and everything it holds, and returns it. */
export function deepFreeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null) {
    Object.values(Object.freeze(value)).forEach(deepFreeze);
  }
  return value;
}
