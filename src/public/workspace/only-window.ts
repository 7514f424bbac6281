// What the windows of this browser have to know of each other. Each holds the same lock for as long as it
// is there, also while it sleeps in the background and could answer nothing.

const LOCK = 'wovent-open-windows';

/** Makes the function that does something while this is the only window, and else gives null. */
export function createOnlyWindow(locks: LockManager = navigator.locks) {
  let leave = (): void => {};
  const stay = (): Promise<unknown> =>
    locks.request(
      LOCK,
      { mode: 'shared' },
      () =>
        new Promise<void>((resolve) => {
          leave = resolve;
        }),
    );
  let staying = stay();

  return async <Result>(work: () => Promise<Result>): Promise<Result | null> => {
    leave();
    await staying;
    try {
      return await locks.request(LOCK, { ifAvailable: true }, async (lock) =>
        lock ? work() : null,
      );
    } finally {
      staying = stay();
    }
  };
}
