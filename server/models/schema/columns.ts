import type { Database } from 'better-sqlite3';

/** Gives a table the columns that databases of older releases lack. */
export function addColumns(db: Database, table: string, ...columns: string[]): void {
  for (const column of columns) addColumn(db, `ALTER TABLE ${table} ADD COLUMN ${column}`);
}

/** The column may be there already, and the table may only be created further down. */
function addColumn(db: Database, statement: string): void {
  try {
    db.exec(statement);
  } catch (error) {
    const reason = (error as Error).message;
    if (/duplicate column name|no such table/i.test(reason)) return;
    console.error(`[DB] Migration failed: ${statement} — ${reason}`);
    throw error;
  }
}

export function hasColumn(db: Database, table: string, column: string): boolean {
  return db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !== undefined;
}
