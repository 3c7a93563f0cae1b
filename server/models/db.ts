import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { DB_FILE } from '../config.ts';
import { holdUntilCommit } from '../shared/afterCommit.ts';
import { applySchema } from './schema/index.ts';
import { addTextFunctions } from './textFunctions.ts';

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
    // What is deleted can't be read in the file any more.
    db.pragma('secure_delete = ON');
    addTextFunctions(db);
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

/**
 * Runs `fn` in a transaction: all that it writes is stored, or nothing. It can't wait for anything, as other
 * requests use the same connection meanwhile. Inside another transaction it is a part of that one.
 */
export function runTransaction<T>(fn: () => T extends PromiseLike<unknown> ? never : T): T {
  return holdUntilCommit(() => open().transaction(fn).immediate());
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
