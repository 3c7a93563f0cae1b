import type { SharedFile, TableField, TableRow } from '../../../server/shared/records/tables.ts';
import { requestBlob } from '../../shared/api/files.ts';
import { api } from '../../shared/api/index.ts';
import { saveFile } from '../../shared/platform/saveFile.ts';
import { fileNameOf } from './rowTexts.ts';

/** A file that a row names. */
export interface TableFile {
  /** As the user knows it. */
  name: string;
  /** Its end says what kind of file it is. */
  path: string;
  address: string;
}

export const localFile = (path: string, name: string): TableFile => ({
  name,
  path,
  address: api.mapFileUrl(path),
});

/** What the company keeps for the team. */
export function sharedFile(twinId: string, { artifactId, name }: SharedFile): TableFile {
  const shown = name ?? artifactId;
  return { name: shown, path: shown, address: api.teamFileUrl(twinId, artifactId) };
}

export function fileOf(row: TableRow, field: TableField): TableFile | null {
  const value = row.values[field.id];
  if (!value) return null;
  if (typeof value !== 'object') return localFile(String(value), fileNameOf(row, field));
  return row.teamTwinId ? sharedFile(row.teamTwinId, value) : null;
}

/** Gives the user a file that a row names. */
export const saveTableFile = async ({ name, address }: TableFile): Promise<void> =>
  saveFile(name, await requestBlob(address));
