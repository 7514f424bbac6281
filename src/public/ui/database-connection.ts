// A page's connection to one of its browser's databases. Browsers end it when site data is cleared or a write
// found the disk full, and phones also while the page is in the background. It then has to be opened anew,
// or nothing could be stored until somebody reloads the page.

export function createDatabaseConnection(open: () => Promise<IDBDatabase>) {
  let current: Promise<IDBDatabase> | null = null;

  function connect(): Promise<IDBDatabase> {
    const opening = open();
    const forget = (): void => {
      if (current === opening) current = null;
    };
    opening.then((database) => database.addEventListener('close', forget), forget);
    current = opening;
    return opening;
  }

  /** Gives the connection up after a transaction has failed; the next one gets a new connection. */
  function renew(): void {
    // What still runs on it ends well: the browser waits for that.
    current?.then((database) => database.close()).catch(() => undefined);
    current = null;
  }

  return {
    /** Begins a transaction, on a new connection if the browser has ended the last one. */
    async begin(table: string, mode: IDBTransactionMode): Promise<IDBTransaction> {
      const beginOn = (database: IDBDatabase): IDBTransaction =>
        database.transaction(table, mode, { durability: 'strict' });
      const opening = current ?? connect();
      const database = await opening;
      try {
        return beginOn(database);
      } catch {
        // Not every browser says that it has ended a connection.
        if (current === opening) renew();
        return beginOn(await (current ?? connect()));
      }
    },
    renew,
  };
}
