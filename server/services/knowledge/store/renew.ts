import { closeSync, existsSync, openSync, readSync, rmSync, statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { renameSync } from '../../../shared/rename.ts';

const FIRST_WORDS = 'SQLite format 3\0';

/** Whether the database says that its file isn't what it has written. */
export const isDamage = (error: unknown): boolean =>
  /^SQLITE_(CORRUPT|NOTADB)/.test(String((error as { code?: unknown } | null)?.code));

/** Whether a file begins as databases do. An emptied one does not, and a new one isn't there yet. */
export function beginsSoundly(file: string): boolean {
  if (!existsSync(file)) return true;
  const start = Buffer.alloc(FIRST_WORDS.length);
  const handle = openSync(file, 'r');
  try {
    readSync(handle, start);
  } finally {
    closeSync(handle);
  }
  return start.toString('latin1') === FIRST_WORDS;
}

/** Keeps a damaged file under another name, with what was written lately; answers that. */
export function setAside(file: string): string {
  const kept = `${file}.damaged-${new Date().toISOString().replaceAll(':', '-')}`;
  renameSync(file, kept);
  if (existsSync(`${file}-wal`)) renameSync(`${file}-wal`, `${kept}-wal`);
  rmSync(`${file}-shm`, { force: true });
  console.warn(`[VectorStore] The index could not be read and is made anew; the old one is kept as ${kept}`);
  return kept;
}

/** Takes over the memories that can still be read. All else is found anew from the documents and files themselves. */
export function takeOverMemories(db: Database.Database, damaged: string): void {
  if (statSync(damaged).size === 0) return;
  let source: Database.Database | undefined;
  try {
    source = new Database(damaged, { readonly: true });
    // Otherwise nothing is read of a file that was cut short.
    source.unsafeMode().pragma('writable_schema = ON');
    const known = (db.pragma('table_info(memories)') as { name: string }[]).map(({ name }) => name);
    const add = db.prepare(
      `INSERT INTO memories (${known}) SELECT ${known.map(name => `@${name}`)}
       WHERE NOT EXISTS (SELECT 1 FROM memories WHERE id = @id)`,
    );
    const noColumns = Object.fromEntries(known.map(name => [name, null]));
    db.transaction(rows => {
      for (const row of rows) if (row.agent_id) add.run({ ...noColumns, ...row });
    })(readableMemories(source));
  } catch (error) {
    console.warn('[VectorStore] The memories could not be taken over:', (error as Error).message);
  } finally {
    source?.close();
  }
}

/** Those up to where the file is damaged, and then those from its end. */
function* readableMemories(source: Database.Database): Generator<Record<string, unknown>> {
  for (const order of ['ASC', 'DESC']) {
    try {
      yield* source.prepare(`SELECT * FROM memories ORDER BY rowid ${order}`).iterate() as Iterable<
        Record<string, unknown>
      >;
      return;
    } catch (error) {
      console.warn('[VectorStore] Not all memories can be read:', (error as Error).message);
    }
  }
}
