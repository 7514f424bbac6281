// The one place that knows the SQLite package. It has the interface of `node:sqlite`, which Node 20
// lacks, and is loaded only when a database is opened.

import { createRequire } from 'node:module';
import type * as Sqlite from '@photostructure/sqlite';
import { reserveFile, withPath } from '../../../common/files.js';

type Value = string | number | null;

export interface Database {
  /** Runs one statement and answers its rows. Each text is prepared once. */
  query<Row = never>(sql: string, ...values: readonly Value[]): Row[];
  /** Runs the work as one write transaction, which is on disk when this returns. */
  transaction<Answer>(work: () => Answer): Answer;
  close(): void;
}

const PATIENCE = 'PRAGMA busy_timeout = 5000';

/**
 * The package cannot finalize a statement, and a closed connection keeps its own file open until the
 * last of them is garbage-collected. An attached file can be given back at any time, so the database
 * is attached to an empty one in memory; SQLite finds its tables by their plain names.
 */
function attach(path: string, schema: string): Sqlite.DatabaseSyncInstance {
  const { DatabaseSync } = createRequire(import.meta.url)(
    '@photostructure/sqlite',
  ) as typeof Sqlite;
  // SQLite gives its `-wal` and `-shm` files the rights of this one.
  reserveFile(path);
  // Tables are made on this connection, which keeps no statement.
  const direct = new DatabaseSync(path);
  try {
    direct.exec(`${PATIENCE}; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; ${schema}`);
    const connection = new DatabaseSync(':memory:');
    // One page holds no table, so none can be made in memory by mistake and be lost with the process.
    connection.exec(`${PATIENCE}; PRAGMA foreign_keys = ON; PRAGMA main.max_page_count = 1`);
    connection.prepare('ATTACH ? AS stored').run(path);
    connection.exec('PRAGMA stored.synchronous = FULL');
    return connection;
  } finally {
    direct.close();
  }
}

export function openDatabase(path: string, schema: string): Database {
  const connection = withPath(path, () => attach(path, schema));
  const statements = new Map<string, Sqlite.StatementSyncInstance>();

  /**
   * Moves what was committed from SQLite's log into the file itself. A killed node leaves its log behind, and
   * SQLite applies that to whatever file stands beside it later. It would ruin one from a backup.
   */
  function emptyLog(): void {
    try {
      // Without waiting for another program that is reading, since the whole node would wait too.
      connection.exec('PRAGMA busy_timeout = 0; PRAGMA stored.wal_checkpoint(TRUNCATE)');
    } catch {
      // What was committed is safe in the log, and the next transaction tries again.
    } finally {
      connection.exec(PATIENCE);
    }
  }

  return {
    query<Row>(sql: string, ...values: readonly Value[]) {
      return withPath(path, () => {
        const statement = statements.get(sql) ?? connection.prepare(sql);
        statements.set(sql, statement);
        return statement.all(...values) as Row[];
      });
    },

    transaction(work) {
      connection.exec('BEGIN IMMEDIATE');
      try {
        const answer = work();
        connection.exec('COMMIT');
        emptyLog();
        return answer;
      } catch (error) {
        // After some failures, such as a full disk, SQLite has rolled back by itself.
        if (connection.isTransaction) connection.exec('ROLLBACK');
        throw error;
      }
    },

    close() {
      statements.clear();
      try {
        connection.exec('DETACH stored');
      } finally {
        connection.close();
      }
    },
  };
}
