import type { IndexRun } from '../../../shared/records/libraries.ts';

/** What an agent remembers of its past turns. */
export interface AgentMemory {
  /** The beginning of each that fits the query, or the passage that does, best first. */
  recall: (agentId: string, query: string, options: { limit?: number }) => Promise<string[]>;
}

export interface FoundDocument {
  id: string;
  /** The path of its folder; empty at the top. */
  folder: string;
}

/**
 * The documents that agents share with the user. Each change is announced and searchable when the promise settles;
 * where the search index fails, that is made up for later.
 */
export interface AgentDocuments {
  /** The path that a folder has when its name is made safe, empty for the top; null when it can be none. */
  cleanFolder: (path: unknown) => string | null;
  list: () => Promise<(FoundDocument & { title: string })[]>;
  find: (id: string) => FoundDocument | null;
  titleOf: (content: string, id: string) => string;
  read: (id: string) => string;
  /** Whether nobody else has ever written in a document. */
  isOwn: (id: string, agentId: string) => boolean;
  /** Answers the new id. */
  create: (document: { title: string; content: string; folder: string; agentId: string }) => Promise<string>;
  write: (id: string, content: string, agentId: string) => Promise<void>;
  move: (id: string, folder: string) => Promise<void>;
  remove: (id: string) => Promise<void>;
  makeFolder: (path: string) => void;
  search: (
    query: string,
    limit: number,
  ) => Promise<{ docId: string; title: string; score: number | null; text: string }[]>;
}

export interface FoundInLibrary {
  id: string;
  library_id: string;
  content_summary: string | null;
  /** From 0 to 1; absent when it was found by its words alone. */
  score?: number;
  match_text?: string;
  context_text?: string;
}

/** The collections of files in which people and agents search. */
export interface AgentLibraries {
  list: () => { id: string; name: string; description: string | null; path: string }[];
  create: (library: { name: string; description: string; schema?: unknown }) => string;
  /** The schema as it is written down. */
  readSchema: (libraryId: string) => string;
  changeSchema: (libraryId: string, schema: unknown) => void;
  /** Copies a file into a library, where it replaces an earlier copy of it; answers the name that it has there. */
  copyFile: (libraryId: string, file: string) => Promise<string>;
  /** Wait for their turn when somebody else indexes the library, and then for the end of the run. */
  indexFiles: (libraryId: string, names: string[], batchLabel: string) => Promise<IndexRun>;
  autoIndex: (libraryId: string) => Promise<IndexRun>;
  rebuildIndex: (libraryId: string) => Promise<IndexRun>;
  /** Entries whose columns contain these texts, the latest changed first. */
  listEntries: (
    libraryId: string,
    filters: Partial<Record<'source_path' | 'content_summary' | 'batch_id', string>>,
    limit: number,
  ) => { id: string; content_summary: string | null; source_path: string | null }[];
  /** Every column of an entry, and its metadata as an object. */
  getEntry: (libraryId: string, entryId: string) => Record<string, unknown> | null;
  /** Deletes an entry, but not its file. */
  deleteEntry: (libraryId: string, entryId: string) => Promise<void>;
  /** Searches all libraries when none is named. */
  search: (
    libraryId: string | null,
    query: string,
    queryType: string,
    limit: number,
  ) => Promise<FoundInLibrary[]>;
}
