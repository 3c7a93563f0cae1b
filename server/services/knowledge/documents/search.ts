import { canEmbed, embeddings } from '../../../runtime/embeddings/index.ts';
import { searchable } from '../../../shared/rules/text/searchable.ts';
import { bestPlaces, searchWords } from '../../../shared/rules/text/searchWords.ts';
import { type ChunkHit, KB_LIBRARY_ID, vectorStore } from '../store/index.ts';
import { type DocDir, listDocDirs, loadContent } from './files.ts';
import { logicalPath } from './folderPath.ts';

export interface KbHit {
  docId: string;
  /** From 0 to 1; null for a hit by words. */
  score: number | null;
  text: string;
  source_path: string;
  chunk_id: string | null;
  indexed_at: string | null;
  method: 'semantic' | 'keyword' | 'read';
}

const BEFORE_MATCH = 60;
const BEHIND_MATCH = 120;

/** The documents that fit a question best, each with its best piece. By words as long as there are no vectors. */
export async function searchKb(query: string, limit = 8): Promise<KbHit[]> {
  const hits = canEmbed() ? await searchByMeaning(query, limit) : [];
  return hits.length > 0 ? hits : searchTexts(listDocDirs(), query, limit);
}

async function searchByMeaning(query: string, limit: number): Promise<KbHit[]> {
  if ((await vectorStore.countByLibrary(KB_LIBRARY_ID)) === 0) return [];
  const vector = await embeddings.embedText(query, { query: true });
  const chunks = await vectorStore.searchChunks(vector, { libraryId: KB_LIBRARY_ID, limit: 2 * limit });
  // The nearest come first.
  const best = new Map<string, ChunkHit>();
  for (const chunk of chunks) if (!best.has(chunk.entry_id)) best.set(chunk.entry_id, chunk);
  return [...best.values()].slice(0, limit).map(hit => asKbHit(hit, 'semantic'));
}

/** The pieces of some documents that fit a question best; nothing is looked for in others. */
export async function searchKbScoped(
  docIds: string | string[],
  query: string,
  limit: unknown = 8,
): Promise<KbHit[]> {
  const ids = [...new Set([docIds].flat().filter(id => typeof id === 'string' && id !== ''))];
  const count = Math.min(100, Math.max(1, Math.floor(Number(limit) || 8)));
  if (ids.length === 0 || !query.trim()) return [];
  const vector = canEmbed() ? await embeddings.embedText(query, { query: true }).catch(() => null) : null;
  const docs = listDocDirs();
  const hits = await Promise.all(
    ids.map(async id => {
      const scope = { libraryId: KB_LIBRARY_ID, entryIds: id, limit: count };
      const near = vector ? await vectorStore.searchChunksScoped(vector, scope).catch(() => []) : [];
      if (near.length > 0) return near.map(hit => asKbHit(hit, 'semantic'));
      const named = await vectorStore.keywordSearchChunksScoped(query, scope).catch(() => []);
      if (named.length > 0) return named.map(hit => asKbHit(hit, 'keyword'));
      return searchTexts(docs.filter(doc => doc.id === id).slice(0, 1), query, count);
    }),
  );
  return hits.flat().sort(byScore).slice(0, count);
}

function byScore(a: KbHit, b: KbHit): number {
  return (
    (b.score ?? -1) - (a.score ?? -1) ||
    a.docId.localeCompare(b.docId) ||
    (a.chunk_id ?? '').localeCompare(b.chunk_id ?? '') ||
    a.text.localeCompare(b.text)
  );
}

function asKbHit(hit: ChunkHit, method: KbHit['method']): KbHit {
  const { entry_id: docId, score, text, source_path, chunk_id, indexed_at } = hit;
  return { docId, score, text, source_path, chunk_id, indexed_at, method };
}

/**
 * Reads the documents themselves, so that it also finds what is in no index. Those in which the query stands as it is
 * come before those that have its words somewhere.
 */
async function searchTexts(docs: DocDir[], query: string, limit: number): Promise<KbHit[]> {
  const wanted = searchable(query.trim());
  const words = searchWords(wanted);
  const exact: KbHit[] = [];
  const places: { doc: DocDir; words: number[]; isExact: boolean }[] = [];
  if (words.length === 0) return exact;
  for (const doc of docs) {
    if (exact.length >= limit) break;
    const content = await textOf(doc);
    const text = content.toLowerCase();
    const isExact = text.includes(wanted);
    if (isExact) exact.push(asTextHit(doc, content, wanted));
    places.push({ doc, words: [...words.keys()].filter(at => text.includes(words[at]!)), isExact });
  }
  const others = bestPlaces(wanted, places).filter(({ isExact }) => !isExact);
  const hits = others.slice(0, limit - exact.length).map(async ({ doc, words: found }) => {
    // The longest says most.
    const [word] = found.map(at => words[at]!).sort((a, b) => b.length - a.length);
    return asTextHit(doc, await textOf(doc), word!);
  });
  return [...exact, ...(await Promise.all(hits))];
}

/** All that a document says, from the beginning. */
export async function readPassages(docId: string): Promise<KbHit[]> {
  const doc = listDocDirs().find(({ id }) => id === docId);
  const text = doc ? (await textOf(doc)).trim() : '';
  if (!doc || !text) return [];
  const pieces = await embeddings.chunkText(text);
  // A text can be too short for a piece.
  return (pieces.length > 0 ? pieces : [text]).map(piece => ({ ...asHit(doc, piece), method: 'read' }));
}

const textOf = async ({ dir }: DocDir): Promise<string> =>
  (await loadContent(dir).catch(() => '')).normalize('NFC');

function asTextHit(doc: DocDir, content: string, found: string): KbHit {
  const start = content.toLowerCase().indexOf(found);
  return asHit(doc, content.slice(Math.max(0, start - BEFORE_MATCH), start + found.length + BEHIND_MATCH));
}

const asHit = ({ id, folder, changedAt }: DocDir, text: string): KbHit => ({
  docId: id,
  score: null,
  text,
  source_path: logicalPath(id, folder),
  chunk_id: null,
  indexed_at: changedAt.toISOString(),
  method: 'keyword',
});
