// Requests to the device's database, each within somebody's transaction.

const outcomeOf = <Result>(request: IDBRequest<Result>): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result));
    request.addEventListener('error', () =>
      reject(request.error ?? new Error('Device storage operation failed')),
    );
  });

interface Entry {
  readonly key: string;
  readonly value: unknown;
}

export async function valueOf(store: IDBObjectStore, key: string): Promise<unknown> {
  const entry = (await outcomeOf(store.get(key))) as Entry | undefined;
  return entry?.value ?? null;
}

/** The values of the entries from one key to another, in the order of their keys. */
export async function valuesBetween(
  store: IDBObjectStore,
  [first, last]: readonly [first: string, last: string],
  most: number,
): Promise<readonly unknown[]> {
  const range = IDBKeyRange.bound(first, last);
  const entries = (await outcomeOf(store.getAll(range, most))) as readonly Entry[];
  return entries.map(({ value }) => value);
}
