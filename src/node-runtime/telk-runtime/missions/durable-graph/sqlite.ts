// The one place that knows the SQLite package. It has the interface of `node:sqlite`, which Node 20
// lacks, and is loaded only when a database is opened.

import { createRequire } from 'node:module';
import type * as Sqlite from '@photostructure/sqlite';
import { reserveFile } from '../../../common/files.js';

type Value = string | number | null;

export interface Database {
  /** Runs one statement and answers its rows. Each text is prepared once. */
  query<Row = never>(sql: string, ...values: readonly Value[]): Row[];
  /** Runs the work as one write transaction, which is on disk when this returns. */
  transaction<Answer>(work: () => Answer): Answer;
  close(): void;
}

export function openDatabase(path: string, schema: string): Database {
  const { DatabaseSync } = createRequire(import.meta.url)(
    '@photostructure/sqlite',
  ) as typeof Sqlite;
  // SQLite gives its `-wal` and `-shm` files the rights of this one.
  reserveFile(path);
  const connection = new DatabaseSync(path);
  try {
    connection.exec(`
      PRAGMA busy_timeout = 5000;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = FULL;
      PRAGMA foreign_keys = ON;
      ${schema}`);
  } catch (error) {
    connection.close();
    throw error;
  }
  const statements = new Map<string, Sqlite.StatementSyncInstance>();

  return {
    query<Row>(sql: string, ...values: readonly Value[]) {
      const statement = statements.get(sql) ?? connection.prepare(sql);
      statements.set(sql, statement);
      return statement.all(...values) as Row[];
    },

    transaction(work) {
      connection.exec('BEGIN IMMEDIATE');
      try {
        const answer = work();
        connection.exec('COMMIT');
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
        // The files stay open until the statements are collected, so closing alone would leave the
        // newest commits in `-wal`.
        connection.exec('PRAGMA wal_checkpoint(TRUNCATE)');
      } finally {
        connection.close();
      }
    },
  };
}
