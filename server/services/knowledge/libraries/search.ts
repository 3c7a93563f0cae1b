/*
 * Finds entries by their words, by their meaning, or by both, in one library or in all. Searching
 * by words puts entries matched by name or summary before those matched in their text; searching
 * by meaning embeds the query and compares it with stored pieces of text and pictures. Both work
 * on pieces but answer entries, each with the piece that matched. A hybrid search merges the two
 * lists, and makes do with words when the models are missing.
 */
import { t } from '../../../i18n/index.ts';
import { readRecord } from '../../../models/jsonColumns.ts';
import { type EntryRow, findEntryRows, getEntryRow } from '../../../models/libraries.ts';
import { canEmbed, describeMissingModels, embeddings } from '../../../runtime/embeddings/index.ts';
import type { EntryMetadata } from '../../../shared/records/libraries.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { type Channel, type ChunkHit, vectorStore } from '../store/index.ts';
import { asStored, filePath } from './folder.ts';
import { fuse } from './fusion.ts';

/** An entry with what was found in it. */
export interface FoundEntry extends Omit<EntryRow, 'metadata_json'> {
  metadata: EntryMetadata;
  /** From 0 to 1; absent when it was found by its words alone. */
  score?: number;
  /**
   * The piece that matched; absent when only the name or summary did.
   */
  match_text?: string;
  /** The ends of the pieces around it. */
  context_text?: string;
  chunk_id?: string | null;
  indexed_at?: string | null;
  method?: 'keyword' | 'semantic';
}

export interface LibrarySearchResult {
  query: string;
  query_type: string;
  entries: FoundEntry[];
}

interface Scope {
  /** Null for all libraries. */
  libraryId: string | null;
  limit: number;
}

/**
 * Caps the limit of a search in one library; a search in all libraries takes its limit as given.
 */
const MAX_HITS = 100;
const CONTEXT_CHARS = 150;

/** Searches one library by words, by meaning, or by both. */
export async function searchLibrary(
  libraryId: string,
  query: string,
  queryType = 'keyword',
  limit = 10,
): Promise<LibrarySearchResult> {
  // An unknown type finds nothing here, whereas searchAllLibraries treats it as a search by words.
  const isKnown = ['keyword', 'semantic', 'hybrid'].includes(queryType);
  const scope = { libraryId, limit: Math.min(limit, MAX_HITS) };
  return { query, query_type: queryType, entries: isKnown ? await search(query, queryType, scope) : [] };
}

export async function searchAllLibraries(
  query: string,
  queryType = 'keyword',
  limit = 10,
): Promise<LibrarySearchResult> {
  return {
    query,
    query_type: queryType,
    entries: await search(query, queryType, { libraryId: null, limit }),
  };
}

/** For what must be found in one library, whatever becomes of the models. */
export async function searchLibraryForKnowledge(
  libraryId: string,
  query: string,
  limit = 10,
): Promise<LibrarySearchResult> {
  // When the hybrid search fails, for instance while embedding the query, words alone are tried.
  // An error of this second search reaches the caller.
  const result = await searchLibrary(libraryId, query, 'hybrid', limit).catch(() =>
    searchLibrary(libraryId, query, 'keyword', limit),
  );
  // Fills in what a search by words leaves out. An entry found by name or summary alone has
  // neither method nor match_text and counts as keyword.
  const entries = result.entries.map(entry => ({
    ...entry,
    chunk_id: entry.chunk_id ?? null,
    indexed_at: entry.indexed_at ?? null,
    method: entry.method ?? (entry.match_text ? ('semantic' as const) : ('keyword' as const)),
  }));
  return { ...result, entries };
}

async function search(query: string, queryType: string, scope: Scope): Promise<FoundEntry[]> {
  // Without models this refuses with 503, while a hybrid search goes on by words.
  if (queryType === 'semantic') return searchByMeaning(query, scope);
  if (queryType !== 'hybrid') return searchByWords(query, scope);
  // The words of a question needn't stand side by side in its answer.
  if (!canEmbed()) return searchByWords(query, scope, { isScattered: true });
  // An entry found both ways is there twice. The last one with a matching text is taken, so the
  // one found by meaning wins, which also brings score and context.
  return fuse([await searchByWords(query, scope), await searchByMeaning(query, scope)], keyOf)
    .map(found => found.findLast(entry => entry.match_text) ?? found[0]!)
    .slice(0, scope.limit);
}

/**
 * The library is part of the key, so equal entry ids in two libraries stay apart.
 */
const keyOf = (entry: FoundEntry): string => `${entry.library_id}/${entry.id}`;

/** Entries whose name or summary contains the query, then those in whose text it stands, or its words do. */
async function searchByWords(
  query: string,
  scope: Scope,
  { isScattered = false } = {},
): Promise<FoundEntry[]> {
  // A Map keeps the place of a key that is set again. An entry found by name therefore stays in
  // front when a hit in its text adds match_text.
  const found = new Map(findEntryRows(asStored(query), scope).map(row => [row.id, asFound(row)]));
  const hits = await Promise.all([
    vectorStore.keywordSearchChunks(query, scope),
    isScattered ? vectorStore.searchChunksByWords(query, scope) : [],
  ]);
  for (const { library_id, entry_id, text } of hits.flat()) {
    const entry = found.get(entry_id) ?? find(library_id, entry_id);
    // Skips entries that are gone by now, and further hits of one that already has its text: the
    // first hit counts.
    if (!entry || entry.match_text) continue;
    found.set(entry_id, { ...entry, ...(text && { match_text: text, method: 'keyword' }) });
  }
  return [...found.values()].slice(0, scope.limit);
}

async function searchByMeaning(query: string, scope: Scope): Promise<FoundEntry[]> {
  if (!canEmbed()) {
    throw new Refusal(503, t('api.library.modelsMissing', { files: describeMissingModels() }));
  }
  // The query is embedded twice, as pictures are compared in a channel of their own. If that
  // second embedding fails, only pictures are left out; a failure of the first ends the search.
  const [text, picture] = await Promise.all([
    embeddings.embedText(query, { query: true }),
    embeddings.embedTextClip(query).catch(() => null),
  ]);
  const lists = await Promise.all([
    bestOfEntries(text, 'text', scope),
    picture ? bestOfEntries(picture, 'image', scope) : [],
  ]);
  // Groups the hits by entry, so each group holds at most one from text and one from pictures.
  const hits = fuse(lists, ({ library_id, entry_id }) => `${library_id}/${entry_id}`);
  const entries = await Promise.all(hits.map(describe));
  return entries.filter(entry => entry !== null);
}

/** The nearest piece of each entry, nearest first. */
async function bestOfEntries(vector: Float32Array, channel: Channel, scope: Scope): Promise<ChunkHit[]> {
  const best = new Map<string, ChunkHit>();
  // The limit counts pieces, not entries: with a limit of 4, hits in A, A, B, A give just A and B.
  // Hits come nearest first, so the first of an entry is its best.
  for (const hit of await vectorStore.searchChunks(vector, { ...scope, channel })) {
    const key = `${hit.library_id}/${hit.entry_id}`;
    if (!best.has(key)) best.set(key, hit);
  }
  return [...best.values()];
}

/** An entry with its best piece; null when it is gone by now. */
async function describe(hits: ChunkHit[]): Promise<FoundEntry | null> {
  // The first hit provides text and context; the score is the highest of the group, with a missing
  // one counted as 0.
  const [hit] = hits as [ChunkHit];
  const entry = find(hit.library_id, hit.entry_id);
  if (!entry) return null;
  const { prev, next } = await vectorStore.getAdjacentChunkTexts(hit.entry_id, hit.rowid);
  return {
    ...entry,
    score: Math.max(...hits.map(({ score }) => score ?? 0)),
    match_text: hit.text,
    context_text: [prev, next]
      .filter(text => text !== null)
      .map(text => `…${text.slice(-CONTEXT_CHARS)}`)
      .join('\n'),
    chunk_id: hit.chunk_id,
    indexed_at: hit.indexed_at,
    method: 'semantic',
  };
}

function find(libraryId: string, entryId: string): FoundEntry | null {
  const row = getEntryRow(libraryId, entryId);
  return row && asFound(row);
}

/**
 * Replaces the stored JSON by the parsed metadata, or an empty object if there is none, and the
 * stored path by one that can be opened.
 */
const asFound = ({ metadata_json, ...row }: EntryRow): FoundEntry => ({
  ...row,
  source_path: row.source_path && filePath(row.source_path),
  metadata: readRecord<EntryMetadata>(metadata_json) ?? {},
});
