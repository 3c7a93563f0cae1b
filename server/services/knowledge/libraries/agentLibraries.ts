/*
 * Gives the tools of agents one object through which they reach libraries, and leaves the work to
 * the modules beside it. What it adds is mostly translation: stored paths become whole ones on the
 * way out, searched paths become stored ones on the way in, and metadata is parsed. Calls that
 * index go through `redrawn`, which announces a changed graph once the run has ended.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { readRecord } from '../../../models/jsonColumns.ts';
import { changeLibraryRow, filterEntryRows, getEntryRow } from '../../../models/libraries.ts';
import { leaveOutFile } from '../../../models/libraryFiles.ts';
import type { AgentLibraries } from '../../../runtime/tools/knowledge/types.ts';
import type { IndexRun } from '../../../shared/records/libraries.ts';
import { copyIntoLibrary } from './copyFile.ts';
import { forgetEntry } from './entries.ts';
import { asStored, filePath, libraryDir, refuseUnsafe, storedPath } from './folder.ts';
import { autoIndexLibrary, indexFiles, rebuildLibraryIndex } from './indexing/index.ts';
import { createLibrary, existingLibrary, listLibraries, writeSchema } from './manage.ts';
import { DEFAULT_SCHEMA } from './schema.ts';
import { searchAllLibraries, searchLibrary } from './search.ts';

/** What the tools of agents do with libraries. */
export const agentLibraries: AgentLibraries = {
  list: () => listLibraries().map(({ id, name, description, path }) => ({ id, name, description, path })),
  create: library => createLibrary(library).id,

  readSchema(libraryId) {
    // The id becomes the name of a folder, so it is checked before any path is built from it.
    refuseUnsafe(libraryId);
    const file = join(libraryDir(libraryId), 'schema.json');
    // Without a file the default is answered, as formatted JSON text.
    return existsSync(file) ? readFileSync(file, 'utf8') : JSON.stringify(DEFAULT_SCHEMA, null, 2);
  },
  changeSchema(libraryId, schema) {
    refuseUnsafe(libraryId);
    existingLibrary(libraryId);
    writeSchema(libraryId, schema);
    // The schema is kept twice, in the folder and in the row, so a change has to reach both.
    changeLibraryRow(libraryId, { schema_json: JSON.stringify(schema) });
    broadcast('library_updated', { libraryId });
  },

  copyFile: copyIntoLibrary,
  indexFiles: (libraryId, names, batchLabel) => redrawn(libraryId, indexFiles(libraryId, names, batchLabel)),
  autoIndex: libraryId => redrawn(libraryId, autoIndexLibrary(libraryId)),
  rebuildIndex: libraryId => redrawn(libraryId, rebuildLibraryIndex(libraryId)),

  // A whole path such as `<data directory>/a/raw/x.pdf` is searched for as `a/raw/x.pdf`, because
  // rows hold it like that; other text stays as it is.
  listEntries: (libraryId, { source_path, ...filters }, limit) =>
    filterEntryRows(libraryId, { ...filters, source_path: source_path && asStored(source_path) }, limit),
  getEntry(libraryId, entryId) {
    const row = getEntryRow(libraryId, entryId);
    return (
      row && {
        ...row,
        source_path: row.source_path && filePath(row.source_path),
        extracted_path: row.extracted_path && filePath(row.extracted_path),
        metadata: readRecord(row.metadata_json) ?? {},
      }
    );
  },
  deleteEntry(libraryId, entryId) {
    // Read first, since `forgetEntry` deletes the row that names the file. The file itself stays
    // on disk. Going through `filePath` and back gives its path one spelling: `a/./raw/x.pdf`
    // becomes `a/raw/x.pdf`.
    const source = getEntryRow(libraryId, entryId)?.source_path;
    if (source) leaveOutFile(libraryId, storedPath(filePath(source)));
    return forgetEntry(libraryId, entryId);
  },

  async search(libraryId, query, queryType, limit) {
    const { entries } =
      libraryId === null
        ? await searchAllLibraries(query, queryType, limit)
        : await searchLibrary(libraryId, query, queryType, limit);
    return entries;
  },
};

/** Tells whoever looks at the library that there is more to see. */
async function redrawn(libraryId: string, indexing: Promise<IndexRun>): Promise<IndexRun> {
  // A run that fails throws here, so nothing is announced and the caller gets the error.
  const run = await indexing;
  broadcast('library_graph_updated', { libraryId });
  return run;
}
