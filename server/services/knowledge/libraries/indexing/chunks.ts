import { randomUUID } from 'node:crypto';
import type { EntryRow } from '../../../../models/libraries.ts';
import type { ParsedFile } from '../../reading/index.ts';
import { type ChunkRow, PORTION, vectorStore } from '../../store/index.ts';
import { textChunks } from '../../textChunks.ts';

/** The ids under which chunks wait in the store until all of their file are there. No search finds them. */
const waitingIds = new Set<string>();

/** These chunks have no entry yet, but will have one. */
export const idsOfWaitingChunks = (): string[] => [...waitingIds];

/** Keeps the healing from taking chunks that wait under these ids for those of deleted files. */
export function letWait(ids: Iterable<string>): Disposable {
  const waiting = [...ids];
  for (const id of waiting) waitingIds.add(id);
  return {
    [Symbol.dispose]() {
      for (const id of waiting) waitingIds.delete(id);
    },
  };
}

interface Options {
  /** When the file was read, in ISO 8601. */
  readAt: string;
  signal: AbortSignal;
  /** Called with the number of pieces once they are known, before they can be found; it may still refuse them. */
  accept: (count: number) => void | Promise<void>;
}

/** Puts the pieces in which a file is found in the place of those that its entry had, in one step. */
export async function replaceChunksOf(
  entry: EntryRow,
  file: ParsedFile,
  { readAt, signal, accept }: Options,
): Promise<void> {
  const waitingId = randomUUID();
  waitingIds.add(waitingId);
  let count = 0;
  let rows: ChunkRow[] = [];
  let isAnyLeft = false;
  try {
    for await (const pieces of piecesOf(file, entry)) {
      signal.throwIfAborted();
      count += pieces.length;
      for (const piece of pieces) {
        rows.push({
          ...piece,
          id: randomUUID(),
          library_id: entry.library_id,
          entry_id: entry.id,
          source_path: entry.source_path ?? '',
          created_at: entry.created_at ?? readAt,
          indexed_at: readAt,
        });
      }
      if (rows.length < PORTION) continue;
      isAnyLeft = true;
      await vectorStore.addChunks(rows.map(row => ({ ...row, entry_id: waitingId })));
      rows = [];
    }
    await accept(count);
    isAnyLeft = await vectorStore.exchangeChunks(entry.id, waitingId, rows);
  } finally {
    // The old ones, or those that were brought in vain. After the end of all work, the next start does this.
    if (isAnyLeft && !signal.aborted) {
      await deleteInPortions(limit => vectorStore.deleteChunksByEntry(waitingId, limit));
    }
    waitingIds.delete(waitingId);
  }
}

type Piece = Pick<ChunkRow, 'text' | 'vector' | 'media_type' | 'channel'>;

/** Those of its text, and a picture of each page. */
async function* piecesOf(
  { texts, mediaType, pictures }: ParsedFile,
  entry: EntryRow,
): AsyncGenerator<Piece[]> {
  for (const text of texts) {
    for await (const chunks of textChunks(text)) {
      yield chunks.map(chunk => ({ ...chunk, media_type: mediaType, channel: 'text' }));
    }
  }
  yield pictures.map(picture => ({
    text: picture.text || entry.content_summary,
    vector: picture.vector,
    media_type: 'image',
    channel: 'image',
  }));
}

/** Deletes any number of chunks without keeping searches waiting for them all; answers how many. */
export async function deleteInPortions(deleteSome: (limit: number) => Promise<number>): Promise<number> {
  let count = 0;
  for (;;) {
    const deleted = await deleteSome(PORTION);
    count += deleted;
    if (deleted < PORTION) return count;
  }
}
