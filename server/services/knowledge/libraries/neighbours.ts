import { listEntryRows, replaceNeighbours } from '../../../models/libraries.ts';
import { canEmbed } from '../../../runtime/embeddings/index.ts';
import { vectorStore } from '../store/index.ts';

const JOINED = 3;
const SMALLEST_SCORE = 0.25;
/** In a larger library, entries that were there before keep their neighbours: each search looks at every piece. */
const SMALL_LIBRARY = 200;

/** The entries of a library that say nearly the same as one of them, nearest first. */
async function getSemanticNeighbors(
  libraryId: string,
  entryId: string,
  limit = 5,
): Promise<{ entry_id: string; score: number | null }[]> {
  const own = await vectorStore.getEntryVector(libraryId, entryId);
  if (!own) return [];
  const { vector, channel } = own;
  const hits = await vectorStore.searchChunks(vector, { libraryId, channel, limit: limit + 1 });
  return hits
    .filter(hit => hit.entry_id !== entryId)
    .slice(0, limit)
    .map(({ entry_id, score }) => ({ entry_id, score }));
}

/** Finds out which entries the graph joins for what they say, after some of them have changed. */
export async function renewNeighbours(
  libraryId: string,
  changed: string[],
  signal: AbortSignal,
): Promise<void> {
  if (canEmbed()) await joinNeighbours(libraryId, changed, signal);
}

/** The same for entries that have brought their vectors, be there models here or not. */
export async function joinNeighbours(
  libraryId: string,
  changed: string[],
  signal: AbortSignal,
): Promise<void> {
  if (changed.length === 0) return;
  const all = listEntryRows(libraryId).map(({ id }) => id);
  const found = new Map<string, string[]>();
  try {
    for (const id of all.length <= SMALL_LIBRARY ? all : changed) {
      signal.throwIfAborted();
      const near = await getSemanticNeighbors(libraryId, id, JOINED);
      const joined = near.filter(({ score }) => score === null || score >= SMALLEST_SCORE);
      found.set(
        id,
        joined.map(({ entry_id }) => entry_id),
      );
    }
  } catch (error) {
    signal.throwIfAborted();
    // What was found in the files counts for more than these edges.
    console.warn('[LibraryEngine] The graph lacks edges:', (error as Error).message);
  }
  replaceNeighbours(libraryId, found);
}
