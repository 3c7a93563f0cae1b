import {
  closeSync,
  constants,
  copyFileSync,
  openSync,
  readSync,
  rmSync,
  statSync,
  truncateSync,
  writeSync,
} from 'node:fs';
import Database from 'better-sqlite3';

/** Where the first page of a database says how many pages there are, and then which of them are free. */
const PAGE_COUNT_AT = 28;
const FREE_PAGES_AT = 32;
const PAGE_BYTES = 4096;
/** What SQLite keeps beside a file. */
export const COMPANIONS = ['-wal', '-shm'];

/**
 * Opens a damaged file of mail to read what is left. One whose first page is lost gets that of a new file, in a copy: both
 * have their tables at the same places. Null when nothing can be read.
 */
export function openDamaged(
  file: string,
  newFile: string,
): { db: Database.Database; close: () => void } | null {
  // Beside an empty file, SQLite would delete the log, which may hold all that was written lately.
  if (statSync(file).size === 0) truncateSync(file, PAGE_BYTES);
  const db = tryToOpen(file);
  if (db) return { db, close: () => db.close() };
  const copy = `${file}.copy`;
  const remove = () => {
    for (const end of ['', ...COMPANIONS]) rmSync(copy + end, { force: true });
  };
  try {
    copyFileSync(file, copy, constants.COPYFILE_FICLONE);
    replaceFirstPage(copy, newFile);
    const repaired = tryToOpen(copy);
    if (repaired) {
      const close = () => {
        repaired.close();
        remove();
      };
      return { db: repaired, close };
    }
  } catch (error) {
    console.warn('[Mail] The damaged database could not be copied:', (error as Error).message);
  }
  remove();
  return null;
}

function tryToOpen(file: string): Database.Database | null {
  let db: Database.Database | undefined;
  try {
    db = new Database(file, { readonly: true });
    // Otherwise nothing is read of a file that was cut short.
    db.unsafeMode().pragma('writable_schema = ON');
    db.prepare('SELECT id FROM mail_accounts');
    return db;
  } catch {
    db?.close();
    return null;
  }
}

function replaceFirstPage(file: string, newFile: string): void {
  const page = Buffer.alloc(PAGE_BYTES);
  const source = openSync(newFile, 'r');
  readSync(source, page, 0, PAGE_BYTES, 0);
  closeSync(source);
  page.writeUInt32BE(Math.floor(statSync(file).size / PAGE_BYTES), PAGE_COUNT_AT);
  page.fill(0, FREE_PAGES_AT, FREE_PAGES_AT + 8);
  const target = openSync(file, 'r+');
  writeSync(target, page, 0, PAGE_BYTES, 0);
  closeSync(target);
}
