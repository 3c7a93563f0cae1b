import type { Readable } from 'node:stream';
import { type EntryRow, type LibraryRow, listEntryRows } from '../../../models/libraries.ts';
import { type ArchiveMember, packArchive } from '../../../shared/archives/index.ts';
import { membersOf } from '../libraries/exportZip.ts';
import { existingLibrary } from '../libraries/manage.ts';
import { vectorStore } from '../store/index.ts';
import { packageEntry } from './paths.ts';
import { FORMAT, MANIFEST, ROWS, vectorsOf } from './read.ts';
import { Stage } from './stage.ts';

/** What packages hold of a library. */
export interface PackedLibrary {
  row: LibraryRow;
  entries: EntryRow[];
  /** What was found in its files; none when that is nothing. */
  vectors: ArchiveMember[];
  files: ArchiveMember[];
}

/** A library with its files and all that was found in them, for another workbench. */
export async function packLibrary(id: string): Promise<{ archive: Readable; name: string }> {
  const { name, description } = existingLibrary(id);
  const stage = new Stage();
  try {
    const packed = await collectLibrary(id, stage);
    const library = { id, name, description: description ?? '' };
    const archive = packArchive([
      { path: MANIFEST, text: JSON.stringify({ format: FORMAT, version: 1, library }, null, 2) },
      { path: ROWS, text: rowsText([packed]) },
      ...packed.vectors,
      ...packed.files,
    ]);
    archive.once('close', () => stage.remove());
    return { archive, name: `${name || id}.vnxlib` };
  } catch (error) {
    await stage.remove();
    throw error;
  }
}

/** The stage has to stay until all was read. */
export async function collectLibrary(
  id: string,
  stage: Stage,
  { withVectors = true } = {},
): Promise<PackedLibrary> {
  const row = existingLibrary(id);
  const entries = listEntryRows(id).flatMap(entry => packageEntry(id, entry) ?? []);
  const file = stage.path(`${id}.json`);
  const count = withVectors
    ? await vectorStore.exportChunksByLibrary(id, await wholeEntries(id, entries), file)
    : 0;
  return {
    row,
    entries,
    vectors: count > 0 ? [{ path: vectorsOf(id), file }] : [],
    files: (await membersOf(id, `libraries/${id}`)) ?? [],
  };
}

/** Of a file that lacks vectors only a part could go: the other workbench reads it anew. */
async function wholeEntries(libraryId: string, entries: EntryRow[]): Promise<Set<string>> {
  const states = await vectorStore.entryStates(libraryId);
  const ids = entries.map(({ id }) => id);
  return new Set(
    ids.filter(id => {
      const state = states.get(id);
      return state && state.holes + state.stale === 0;
    }),
  );
}

/** The rows of libraries in one text, which is never in the memory as a whole. */
export function* rowsText(libraries: PackedLibrary[]): Generator<string> {
  yield `{"libraries":${JSON.stringify(libraries.map(({ row }) => row))},"entries":[`;
  let separator = '';
  for (const { entries } of libraries) {
    for (const entry of entries) {
      yield separator + JSON.stringify(entry);
      separator = ',';
    }
  }
  yield ']}';
}
