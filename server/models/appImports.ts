import { queryGet, queryRun } from './db.ts';

// Mini apps that are being taken in: a row says that what belongs to their files is stored.

export const storeAppImport = (id: string): unknown =>
  queryRun('INSERT INTO app_imports (id) VALUES (?)', [id]);
export const endAppImport = (id: string): unknown => queryRun('DELETE FROM app_imports WHERE id = ?', [id]);
export const isAppImportStored = (id: string): boolean =>
  queryGet('SELECT id FROM app_imports WHERE id = ?', [id]) !== null;
