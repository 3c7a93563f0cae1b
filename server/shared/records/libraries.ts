/** A collection of files that are searched together. People know it as a data graph. */
export interface Library {
  id: string;
  name: string;
  description: string | null;
  /** The folder with all that belongs to it. */
  path: string;
  /** Describes the fields of an entry; nothing but people and agents reads it. */
  schema: unknown;
  createdAt: string;
  updatedAt: string;
  /** While its files are indexed. */
  indexing?: IndexProgress;
}

export interface IndexProgress {
  percent: number;
  message: string;
  step?: IndexStep;
}

/** What happens to a file: the page has words of its own for it. */
export interface IndexStep {
  type: 'reading' | 'finished' | 'skipped';
  file: string;
}

/** A file that was indexed. */
export interface LibraryEntry {
  id: string;
  libraryId: string;
  sourcePath: string | null;
  /** Only entries of earlier releases have one. */
  extractedPath: string | null;
  /** How its text begins; the kind and name of a file without text. */
  contentSummary: string | null;
  metadata: EntryMetadata | null;
  /** Entries of one indexing run have the same. */
  batchId: string | null;
  createdAt: string;
  updatedAt: string;
}

export interface EntryMetadata {
  /** The path below the folder of uploaded files. */
  filename?: string;
  media_type?: string;
  title?: string;
  id?: string;
  tags?: unknown;
  /** The state of the file in which there was nothing to find in it. */
  index_empty?: FileStamp;
  /** The state of the file in which it was read, and when: one that takes its place may be older. */
  index_read?: FileStamp & { at: string };
  /** Text recognition couldn't start: the next run reads the picture again. */
  index_partial?: true;
  /** Why the file can't be read, in the state in which that was tried. */
  index_failed?: FileStamp & { reason: string };
  [key: string]: unknown;
}

/** Tells whether a file was changed. */
export interface FileStamp {
  mtime_ms: number;
  size: number;
}

export interface LibraryEntryDetail extends LibraryEntry {
  /** Where the page gets the file itself. */
  rawUrl: string | null;
  content: unknown;
}

export interface LibraryEntryPage {
  entries: LibraryEntry[];
  total: number;
  limit: number;
  offset: number;
}

export interface LibrarySearch {
  query: string;
  /** `keyword` looks through names and summaries alone, `semantic` and `hybrid` through what the files say. */
  queryType: string;
  entries: LibraryHit[];
}

type EntrySummary = Pick<LibraryEntry, 'id' | 'libraryId' | 'sourcePath' | 'contentSummary' | 'batchId'>;

/** An entry that was found. */
export interface LibraryHit extends EntrySummary, Partial<Omit<LibraryEntry, keyof EntrySummary>> {
  /** Where files were searched, its keys are in camel case: `mediaType`. */
  metadata: Record<string, unknown> | null;
  /** From 0 to 1; absent when it was found by its words alone. */
  score?: number;
  matchText?: string;
  /** The ends of the pieces around it. */
  contextText?: string;
  chunkId?: string | null;
  indexedAt?: string | null;
  method?: 'keyword' | 'semantic';
  /** Where all libraries were searched. */
  libraryName?: string;
}

export interface LibraryGraph {
  nodes: LibraryNode[];
  edges: LibraryEdge[];
}

export interface LibraryNode {
  id: string;
  label: string;
  /** Null until somebody has placed it. */
  x: number | null;
  y: number | null;
  batchId: string | null;
  metadata: EntryMetadata;
}

/** What joins two entries; an edge has no direction. */
export interface LibraryEdge {
  source: string;
  target: string;
  /** `batch`, `tag`, `semantic` or `manual`; edges that were drawn may name others. */
  type: string;
}

/** What became of an indexing run. */
export interface IndexRun {
  indexed: number;
  batchId?: string;
  /** The files that there are, and those that needn't be indexed. */
  total?: number;
  skipped?: number;
  /** Says that there was nothing to do. */
  message?: string;
  /** The files that couldn't be read, with the reason in words for the user. */
  failed?: UnreadFile[];
}

export interface UnreadFile {
  file: string;
  error: string;
}

export interface LibraryUpload {
  batchId: string;
  files: { filename: string; success: true; path: string; relativePath: string }[];
}

export interface LibraryEvents {
  library_created: { id: string; name: string };
  /** Agents change schemas, and name the library in the second way. */
  library_updated: { id: string } | { libraryId: string };
  library_deleted: { id: string };
  library_file_uploaded: { libraryId: string; batchId: string; files: string[] };
  library_entry_deleted: { libraryId: string; entryId: string };
  library_graph_updated: { libraryId: string };
  library_auto_index_started: { libraryId: string };
  library_auto_index_progress: {
    libraryId: unknown;
    percent: unknown;
    message: unknown;
    step?: IndexStep;
    timestamp: string;
  };
  library_auto_index_completed: { libraryId: string; result: IndexRun };
  library_auto_index_failed: { libraryId: string; error: string };
}
