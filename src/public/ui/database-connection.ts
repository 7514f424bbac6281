// A page's connection to one of its browser's databases. Browsers end it when site data is cleared or a write
// found the disk full, and phones also while the page is in the background. It then has to be opened anew,
// or nothing could be stored until somebody reloads the page.

export interface DatabaseConnection {
  /** Begins a transaction, on a new connection if the browser has ended the last one. */
  begin(table: string, mode: IDBTransactionMode): Promise<IDBTransaction>;
  /** Gives the connection up after a transaction has failed; the next one gets a new connection. */
  renew(): void;
}

export function createDatabaseConnection(open: () => Promise<IDBDatabase>): DatabaseConnection {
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

  function renew(): void {
    // What still runs on it ends well: the browser waits for that.
    current?.then((database) => database.close()).catch(() => undefined);
    current = null;
  }

  return {
    async begin(table, mode) {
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
