import { getLibraryRow } from '../../../models/libraries.ts';
import { inTurn } from '../libraries/indexing/runs.ts';
import { complete, refuseTakenEntries, tell } from './import.ts';
import { takeChunks } from './install.ts';
import { isPackageId, readRows } from './read.ts';

// Libraries that come with something else, such as a mini app, which puts their files and rows in place.

/** The rows of a library as they are stored here; refused if it can't be taken in. */
export async function readPackedLibrary(folder: string, id: string) {
  if (!isPackageId(id)) throw new Error(`非法 library_id: ${id}`);
  const rows = await readRows(folder, { id, name: id, description: '' });
  refuseTakenEntries(
    id,
    rows.entries.map(entry => entry.id),
  );
  return { ...rows, isNew: getLibraryRow(id) === null };
}

/** Works on libraries when nothing else does. */
export function inTurnOfAll<Result>(ids: string[], work: () => Promise<Result>): Promise<Result> {
  const [id, ...others] = ids;
  return id === undefined ? work() : inTurn(id, () => inTurnOfAll(others, work));
}

/** Takes over what the package knows of the files of a library; what it doesn't know is found in them later. */
export async function takeWhatWasFound(folder: string, id: string, isNew: boolean): Promise<void> {
  await inTurn(id, signal => takeChunks(folder, id, signal));
  const row = getLibraryRow(id);
  if (row) tell(row, isNew);
  void complete(id);
}
