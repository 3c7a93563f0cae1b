import { type EntryRow, getEntryRow, upsertEntry } from '../../../../models/libraries.ts';
import { canEmbed, embeddings } from '../../../../runtime/embeddings/index.ts';
import { FileError, type FileReader } from '../../reading/index.ts';
import { type TextToEmbed, vectorStore } from '../../store/index.ts';
import { filePath } from '../folder.ts';
import { replaceChunksOf } from '../indexing/chunks.ts';
import { isCurrent, stampOf } from '../indexing/fileStamp.ts';
import { marksOf, withMarks } from '../indexing/indexFile.ts';
import { readFile } from '../indexing/readFile.ts';
import { renewNeighbours } from '../neighbours.ts';

const EMBEDDED_AT_ONCE = 32;

/** Gives the stored pieces of a file new vectors; answers whether that is enough, or the file must be read again. */
export async function embedAgain(
  entryId: string,
  isPoisoned: boolean,
  signal: AbortSignal,
): Promise<boolean> {
  const { retext, restamp, blocked } = await vectorStore.triageEntryForHeal(entryId, isPoisoned);
  if (blocked) return false;
  await embedPieces(retext, signal);
  await vectorStore.restampChunkVersion(restamp);
  return true;
}

/** Gives the texts that came into a library without vectors theirs; answers whether there were any. */
export async function embedTexts(libraryId: string, signal: AbortSignal): Promise<boolean> {
  if (!canEmbed()) return false;
  const changed: string[] = [];
  for (const [id, { holes }] of await vectorStore.entryStates(libraryId)) {
    if (holes === 0) continue;
    const { retext } = await vectorStore.triageEntryForHeal(id);
    await embedPieces(retext, signal);
    if (retext.length > 0) changed.push(id);
  }
  await renewNeighbours(libraryId, changed, signal);
  return changed.length > 0;
}

async function embedPieces(retext: TextToEmbed[], signal: AbortSignal): Promise<void> {
  for (let start = 0; start < retext.length; start += EMBEDDED_AT_ONCE) {
    signal.throwIfAborted();
    const pieces = retext.slice(start, start + EMBEDDED_AT_ONCE);
    const vectors = await embeddings.embedTexts(pieces.map(({ text }) => text));
    await Promise.all(pieces.map((piece, index) => vectorStore.reembedChunkText(piece, vectors[index]!)));
  }
}

/**
 * Reads the file of an entry again; answers how many pieces there are. That can take long, so no indexing run waits for
 * it: a file that was changed meanwhile is left to the next one.
 */
export async function readAgain(entry: EntryRow, reader: FileReader, signal: AbortSignal): Promise<number> {
  const path = filePath(entry.source_path!);
  const mark = (marks: Parameters<typeof withMarks>[1]) => {
    const current = getEntryRow(entry.library_id, entry.id);
    if (!current) throw new Error('The entry was deleted');
    upsertEntry(withMarks(current, marks));
  };
  const file = await readFile(path, reader).catch(async error => {
    if (error instanceof FileError && !signal.aborted) {
      mark({ index_failed: { reason: error.code, ...(await stampOf(path)) } });
    }
    throw error;
  });
  const { content, stamp, readAt } = file;
  let found = 0;
  await replaceChunksOf(entry, content, {
    readAt,
    signal,
    async accept(count) {
      if (!isCurrent(stamp, await stampOf(path))) throw new Error('The file was changed');
      found = count;
      mark({ ...marksOf(file, count), index_failed: undefined });
    },
  });
  return found;
}
