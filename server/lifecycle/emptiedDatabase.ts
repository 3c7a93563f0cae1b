import { readdirSync, statSync } from 'node:fs';
import { DB_FILE } from '../config.ts';
import { AGENTS_DIR } from '../storage/personas/index.ts';

/** Whoever has agents has had a database: taken for a new one, an emptied file would cost all that refers to it. */
export function refuseEmptiedDatabase(): void {
  const isEmpty = statSync(DB_FILE, { throwIfNoEntry: false })?.size === 0;
  if (!isEmpty || readdirSync(AGENTS_DIR).length === 0) return;
  throw Object.assign(new Error(`${DB_FILE} is empty`), { code: 'SQLITE_NOTADB' });
}
