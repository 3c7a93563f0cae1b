import { randomUUID } from 'node:crypto';
import type { EntryRow } from '../../../../models/libraries.ts';
import type { ParsedFile } from '../../reading/index.ts';
import type { ChunkRow } from '../../store/index.ts';
import { makeTextChunks } from '../../textChunks.ts';

type Found = Pick<ChunkRow, 'text' | 'vector' | 'media_type' | 'channel'>;

/** The pieces in which the file of an entry is found: those of its text, and a picture of each page. */
export async function chunksOf(file: ParsedFile, entry: EntryRow, readAt: string): Promise<ChunkRow[]> {
  const texts = await makeTextChunks(file.text);
  const found: Found[] = [
    ...texts.map(chunk => ({ ...chunk, media_type: file.mediaType, channel: 'text' as const })),
    ...file.pictures.map(({ text, vector }) => ({
      text: text || entry.content_summary,
      vector,
      media_type: 'image',
      channel: 'image' as const,
    })),
  ];
  return found.map(chunk => ({
    ...chunk,
    id: randomUUID(),
    library_id: entry.library_id,
    entry_id: entry.id,
    source_path: entry.source_path ?? '',
    created_at: entry.created_at ?? readAt,
    indexed_at: readAt,
  }));
}
