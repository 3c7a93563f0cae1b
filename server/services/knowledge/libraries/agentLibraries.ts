import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { readRecord } from '../../../models/jsonColumns.ts';
import { changeLibraryRow, filterEntryRows, getEntryRow } from '../../../models/libraries.ts';
import type { AgentLibraries } from '../../../runtime/tools/knowledge/types.ts';
import type { IndexRun } from '../../../shared/records/libraries.ts';
import { forgetEntry } from './entries.ts';
import { asStored, filePath, libraryDir, rawDir, refuseUnsafe } from './folder.ts';
import { autoIndexLibrary, indexFiles, rebuildLibraryIndex } from './indexing/index.ts';
import { createLibrary, existingLibrary, listLibraries, writeSchema } from './manage.ts';
import { DEFAULT_SCHEMA } from './schema.ts';
import { searchAllLibraries, searchLibrary } from './search.ts';

/** What the tools of agents do with libraries. */
export const agentLibraries: AgentLibraries = {
  list: () => listLibraries().map(({ id, name, description, path }) => ({ id, name, description, path })),
  create: library => createLibrary(library).id,

  readSchema(libraryId) {
    refuseUnsafe(libraryId);
    const file = join(libraryDir(libraryId), 'schema.json');
    return existsSync(file) ? readFileSync(file, 'utf8') : JSON.stringify(DEFAULT_SCHEMA, null, 2);
  },
  changeSchema(libraryId, schema) {
    refuseUnsafe(libraryId);
    existingLibrary(libraryId);
    writeSchema(libraryId, schema);
    changeLibraryRow(libraryId, { schema_json: JSON.stringify(schema) });
    broadcast('library_updated', { libraryId });
  },

  async copyFile(libraryId, file) {
    refuseUnsafe(libraryId);
    existingLibrary(libraryId);
    const name = basename(file);
    // Half a file is never indexed.
    const copy = join(libraryDir(libraryId), `.${randomUUID()}.tmp`);
    try {
      mkdirSync(rawDir(libraryId), { recursive: true });
      await copyFile(file, copy);
      renameSync(copy, join(rawDir(libraryId), name));
    } finally {
      await rm(copy, { force: true });
    }
    return name;
  },
  indexFiles: (libraryId, names, batchLabel) => redrawn(libraryId, indexFiles(libraryId, names, batchLabel)),
  autoIndex: libraryId => redrawn(libraryId, autoIndexLibrary(libraryId)),
  rebuildIndex: libraryId => redrawn(libraryId, rebuildLibraryIndex(libraryId)),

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
  deleteEntry: forgetEntry,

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
  const run = await indexing;
  broadcast('library_graph_updated', { libraryId });
  return run;
}
