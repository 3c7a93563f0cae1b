/*
 * Finds what a single document or library says and brings the hits of both into one shape, the
 * citation. Each kind has its own search, but both end in cite, which adds the ids of the
 * reference and a hash. Pages read on demand are cited the same way, so records of searches and
 * reads can be compared.
 */
import { createHash } from 'node:crypto';
import type { KnowledgePolicy } from '../../../shared/records/map.ts';
import type { Citation } from '../../../shared/records/nodeKnowledge.ts';
import {
  type KbHit,
  readPassages,
  searchKbScoped,
  searchLibraryForKnowledge,
} from '../../knowledge/index.ts';

export type Reference = Pick<KnowledgePolicy, 'dataRefId' | 'kind' | 'refId' | 'alias'>;

/** How messages call a reference. */
export const labelOf = ({ alias, refId, dataRefId }: Reference): string => `${alias || refId} (${dataRefId})`;

/** What one document or library says about something, the best first; nothing is looked for elsewhere. */
export async function searchRef(ref: Reference, query: string, limit: number): Promise<Citation[]> {
  const found =
    ref.kind === 'kb' ? await searchDocument(ref, query, limit) : await searchLibrary(ref, query, limit);
  // Blank snippets would take up room and say nothing. Passages from readFromBeginning don't come
  // through here, so they are not reordered by score.
  return found.filter(({ snippet }) => snippet.trim()).sort(byScore);
}

async function searchDocument(ref: Reference, query: string, limit: number): Promise<Citation[]> {
  const hits = await searchKbScoped(ref.refId, query, limit);
  // Hits of other documents are dropped, whatever the search returns, as the reference allows just
  // this one.
  return hits.filter(({ docId }) => docId === ref.refId).map(hit => citeHit(ref, hit));
}

/** What a document says from its beginning; a library has none. */
export const readFromBeginning = async (ref: Reference): Promise<Citation[]> =>
  ref.kind === 'kb' ? (await readPassages(ref.refId)).map(hit => citeHit(ref, hit)) : [];

const citeHit = (ref: Reference, hit: KbHit): Citation =>
  cite(ref, {
    entryId: hit.docId,
    chunkId: hit.chunk_id,
    sourcePath: hit.source_path,
    snippet: hit.text,
    score: hit.score,
    indexedAt: hit.indexed_at,
    method: hit.method,
  });

/**
 * Hits are held to the library of the reference here too. One without matched text shows its
 * summary, and one without a score keeps null, which sorts as -1.
 */
async function searchLibrary(ref: Reference, query: string, limit: number): Promise<Citation[]> {
  const { entries } = await searchLibraryForKnowledge(ref.refId, query, limit);
  return entries
    .filter(entry => entry.library_id === ref.refId)
    .map(entry =>
      cite(ref, {
        entryId: entry.id,
        chunkId: entry.chunk_id ?? null,
        sourcePath: entry.source_path,
        snippet: entry.match_text || entry.content_summary || '',
        score: entry.score ?? null,
        indexedAt: entry.indexed_at ?? null,
        method: entry.method ?? 'keyword',
      }),
    );
}

type Source = Pick<
  Citation,
  'entryId' | 'chunkId' | 'sourcePath' | 'snippet' | 'score' | 'indexedAt' | 'method'
>;

/**
 * An entry tea of library prices gets libraryId "prices" and docId null; for a document, docId is
 * the entry and libraryId null. The hash covers the snippet alone, so the same words have the same
 * hash wherever they were found.
 */
export function cite({ kind, dataRefId, refId }: Reference, source: Source): Citation {
  const { entryId, chunkId, sourcePath, snippet, score, indexedAt, method } = source;
  return {
    kind,
    dataRefId,
    refId,
    docId: kind === 'kb' ? entryId : null,
    libraryId: kind === 'library' ? refId : null,
    entryId,
    chunkId,
    sourcePath,
    snippet,
    score,
    indexedAt,
    contentHash: `sha256:${createHash('sha256').update(snippet).digest('hex')}`,
    method,
  };
}

/**
 * The locale is fixed so that ties don't fall differently with the settings of the machine.
 */
const byText = (one: string, other: string) => one.localeCompare(other, 'en');

/** Those that were found by their words alone have no score, and come last. */
const byScore = (a: Citation, b: Citation): number =>
  (b.score ?? -1) - (a.score ?? -1) ||
  byText(a.entryId ?? '', b.entryId ?? '') ||
  byText(a.chunkId ?? '', b.chunkId ?? '') ||
  byText(a.snippet, b.snippet);
