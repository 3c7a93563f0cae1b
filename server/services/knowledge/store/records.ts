/** Numbers in every stored vector. */
export const DIM = 512;

/**
 * Stamped on every chunk and memory: what made its vector. It changes with every model, window or formula of the
 * embeddings; rows with another stamp are embedded again, and imports with another one are refused.
 */
export const EMBED_VERSION = 'v3-mgte512-clipimg';

/** The library of all documents. They have no rows in the main database, as their files are the only record. */
export const KB_LIBRARY_ID = 'kb';

/** Chunks that are written or deleted at once. While there are more of them, searches have their turn in between. */
export const PORTION = 400;

/** Texts and pictures have vectors of different models, which can't be compared. */
export type Channel = 'text' | 'image';

/** A piece of a document or file that is to be stored. */
export interface ChunkRow {
  id: string;
  library_id: string;
  entry_id: string;
  text: string | null;
  /** Null as long as nothing can make one: the chunk is found by its words alone. */
  vector: Float32Array | null;
  source_path?: string;
  media_type?: string;
  /** By default the one of its media type. */
  channel?: Channel;
  created_at?: string;
  /** When its document or file was read: what has changed since isn't in it. */
  indexed_at?: string;
}

export interface ChunkHit {
  entry_id: string;
  library_id: string;
  /** From 0 to 1; null for a hit by words. */
  score: number | null;
  text: string;
  source_path: string;
  media_type: string;
  rowid: number;
  chunk_id: string | null;
  indexed_at: string | null;
}

export interface EntryKeywordHit {
  entry_id: string;
  library_id: string;
  text: string;
}

/** What is in the store of one document or file. */
export interface EntryState {
  chunks: number;
  /** Chunks whose vector is of an earlier kind. */
  stale: number;
  /** Chunks without a vector. */
  holes: number;
  indexedAt: string | null;
}

export interface MemoryRow {
  id: string;
  agent_id: string;
  content: string;
  scope: string;
  categories_str?: string;
  metadata_str?: string;
  importance?: number;
  created_at: string;
  last_accessed: string;
  source?: string;
  private?: boolean;
  /** Null as long as nothing can make one. */
  vector: Float32Array | null;
}

export interface MemoryHit {
  id: string;
  content: string;
  scope: string;
  created_at: string;
  importance: number;
  /** From 0 to 1: how near it is, and how recent. */
  score: number;
}

/** A row whose text is to be embedded (again). Row ids are used anew, so the row's own id says whether it is still the same. */
export interface TextToEmbed {
  rowid: number;
  id: string | null;
  text: string;
}

/** How the chunks of one document or file are brought up to date. */
export interface HealTriage {
  retext: TextToEmbed[];
  /** Chunks whose vector is still good and only has an old stamp. */
  restamp: number[];
  /** The file must be read again. */
  blocked: boolean;
}

/** A chunk as packages carry it. */
export interface TextExportRow {
  id: string;
  library_id: string;
  entry_id: string;
  text: string | null;
  source_path: string;
  media_type: string;
  channel?: Channel;
  created_at: string;
}

export interface VectorExportRow extends TextExportRow {
  /** 512 little-endian single-precision numbers in Base64. */
  vector_b64: string;
}
