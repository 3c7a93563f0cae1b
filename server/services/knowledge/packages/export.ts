import type { Readable } from 'node:stream';
import type { EntryRow, LibraryRow } from '../../../models/libraries.ts';
import { listEntryRows } from '../../../models/libraries.ts';
import { packArchive } from '../../../shared/archives/index.ts';
import { membersOf } from '../libraries/exportZip.ts';
import { existingLibrary } from '../libraries/manage.ts';
import { vectorStore } from '../store/index.ts';
import { packageEntry } from './paths.ts';
import { FORMAT, MANIFEST, ROWS, vectorsOf } from './read.ts';
import { Stage } from './stage.ts';

/** A library with its files and all that was found in them, for another workbench. */
export async function packLibrary(id: string): Promise<{ archive: Readable; name: string }> {
  const row = existingLibrary(id);
  const { name, description } = row;
  const entries = listEntryRows(id).flatMap(entry => packageEntry(id, entry) ?? []);
  const stage = new Stage();
  try {
    const vectors = await exportVectors(id, entries, stage.path('vectors.json'));
    const library = { id, name, description: description ?? '' };
    const archive = packArchive([
      { path: MANIFEST, text: JSON.stringify({ format: FORMAT, version: 1, library }, null, 2) },
      { path: ROWS, text: rowsText([row], entries) },
      ...(vectors ? [{ path: vectorsOf(id), file: vectors }] : []),
      ...((await membersOf(id, `libraries/${id}`)) ?? []),
    ]);
    archive.once('close', () => stage.remove());
    return { archive, name: `${name || id}.vnxlib` };
  } catch (error) {
    await stage.remove();
    throw error;
  }
}

/** Writes the chunks of entries into a file; answers it, or nothing when there are none. */
export async function exportVectors(id: string, entries: EntryRow[], file: string): Promise<string | null> {
  const states = await vectorStore.entryStates(id);
  // Of a file that lacks vectors only a part could go. The other workbench reads it anew.
  const isWhole = (entryId: string) => {
    const state = states.get(entryId);
    return state && state.holes + state.stale === 0;
  };
  const ids = new Set(entries.map(entry => entry.id).filter(isWhole));
  return (await vectorStore.exportChunksByLibrary(id, ids, file)) > 0 ? file : null;
}

/** The rows of libraries in one text, which is never in the memory as a whole. */
export function* rowsText(libraries: LibraryRow[], entries: EntryRow[]): Generator<string> {
  yield `{"libraries":${JSON.stringify(libraries)},"entries":[`;
  for (const [index, entry] of entries.entries()) yield (index > 0 ? ',' : '') + JSON.stringify(entry);
  yield ']}';
}
