import { AsyncLocalStorage } from 'node:async_hooks';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { DB_FILE } from '../config.ts';
import { applySchema } from './schema.ts';

export type Row = Record<string, unknown>;
type Params = readonly unknown[] | null;

let connection: Database.Database | null = null;
const statements = new Map<string, Database.Statement>();

/** Opens the main database and brings its schema up to date; a step that fails leaves the file as it was. */
export function initDb(file = DB_FILE): void {
  mkdirSync(dirname(file), { recursive: true });
  const db = new Database(file);
  try {
    db.pragma('journal_mode = WAL');
    db.transaction(() => applySchema(db)).immediate();
  } catch (error) {
    db.close();
    throw error;
  }
  connection = db;
  statements.clear();
  process.once('exit', () => db.close());
  console.log('[DB] Initialized at', file);
}

export function queryAll<T = Row>(sql: string, params?: Params): T[] {
  return prepare(sql).all(...bindable(params)) as T[];
}

export function queryGet<T = Row>(sql: string, params?: Params): T | null {
  return (prepare(sql).get(...bindable(params)) as T | undefined) ?? null;
}

/** Runs one statement; rows that it yields are discarded. */
export function queryRun(sql: string, params?: Params): Database.RunResult {
  const statement = prepare(sql);
  if (!statement.reader) return statement.run(...bindable(params));
  statement.all(...bindable(params));
  return prepare(
    'SELECT changes() AS changes, last_insert_rowid() AS lastInsertRowid',
  ).get() as Database.RunResult;
}

export function beginTransaction(): void {
  open().exec('BEGIN TRANSACTION');
}

export function commitTransaction(): void {
  open().exec('COMMIT');
}

export function rollbackTransaction(): void {
  try {
    open().exec('ROLLBACK');
  } catch (error) {
    console.error('[DB] Rollback failed:', (error as Error).message);
  }
}

/** Open while the function given to `runTransaction` runs, and seen by all that it calls. */
const currentTransaction = new AsyncLocalStorage<{ open: boolean }>();
let lastTransaction: Promise<unknown> = Promise.resolve();

/**
 * Runs `fn` in a transaction of its own. A transaction belongs to the connection, so the functions run one
 * at a time, and one that asked for a second transaction would wait for itself: that is refused.
 */
export async function runTransaction<T>(fn: () => T | Promise<T>): Promise<T> {
  if (currentTransaction.getStore()?.open) {
    throw new Error('runTransaction was called inside another runTransaction; use the outer one');
  }
  const result = lastTransaction.then(async () => {
    const transaction = { open: true };
    beginTransaction();
    try {
      const value = await currentTransaction.run(transaction, fn);
      commitTransaction();
      return value;
    } catch (error) {
      rollbackTransaction();
      throw error;
    } finally {
      transaction.open = false;
    }
  });
  lastTransaction = result.catch(() => {});
  return result;
}

/** Runs `fn` in a transaction at once, for work that gives way to nothing; inside an open one it is a part of it. */
export function runTransactionSync<T>(fn: () => T): T {
  return open().transaction(fn).immediate();
}

function open(): Database.Database {
  if (!connection) throw new Error('Database not initialized');
  return connection;
}

function prepare(sql: string): Database.Statement {
  const db = open();
  let statement = statements.get(sql);
  if (!statement) {
    statement = db.prepare(sql);
    statements.set(sql, statement);
  }
  return statement;
}

/** SQLite has no "undefined": a missing value is stored as NULL. */
function bindable(params: Params | undefined): unknown[] {
  return (params ?? []).map(value => (value === undefined ? null : value));
}
