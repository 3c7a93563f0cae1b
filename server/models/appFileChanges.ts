import { queryAll, queryRun } from './db.ts';
import { readList } from './jsonColumns.ts';

/** Files of an app that are being replaced. The row is gone as soon as it is done. */
export interface AppFileChange {
  id: string;
  /** The app's, below the folder of all of them. */
  folder: string;
  /** Paths where nothing was before; an empty one stands for the whole folder. */
  added: string[];
  /** Paths where something was. */
  replaced: string[];
  /** What belongs to the new files is stored: from then on there is no way back. */
  isKept: boolean;
}

export function storeFileChange({ id, folder, added, replaced, isKept }: AppFileChange): void {
  queryRun(
    'INSERT OR REPLACE INTO app_file_changes (id, folder, added, replaced, is_kept) VALUES (?, ?, ?, ?, ?)',
    [id, folder, JSON.stringify(added), JSON.stringify(replaced), Number(isKept)],
  );
}

export function endFileChange(id: string): void {
  queryRun('DELETE FROM app_file_changes WHERE id = ?', [id]);
}

/** What a killed backend has left. */
export function listFileChanges(): AppFileChange[] {
  type Row = { id: string; folder: string; added: string; replaced: string; is_kept: number };
  return queryAll<Row>('SELECT * FROM app_file_changes').map(row => ({
    id: row.id,
    folder: row.folder,
    added: readList<string>(row.added),
    replaced: readList<string>(row.replaced),
    isKept: row.is_kept === 1,
  }));
}
