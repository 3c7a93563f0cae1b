import { randomUUID } from 'node:crypto';
import { readRecord } from '../../../../models/jsonColumns.ts';
import { type EntryRow, upsertEntry } from '../../../../models/libraries.ts';
import { isLeftOut } from '../../../../models/libraryFiles.ts';
import type { EntryMetadata } from '../../../../shared/records/libraries.ts';
import { fileKind } from '../../../../shared/rules/files/fileKind.ts';
import type { FileError, MediaType } from '../../reading/index.ts';
import { rawFile, storedPath } from '../folder.ts';
import { replaceChunksOf } from './chunks.ts';
import { stampOf } from './fileStamp.ts';
import type { ReadFile } from './readFile.ts';

const SUMMARY_CHARS = 500;

const MEDIA_TYPES: Record<ReturnType<typeof fileKind>, MediaType> = {
  text: 'text',
  pdf: 'pdf',
  docx: 'docx',
  spreadsheet: 'xlsx',
  presentation: 'pptx',
  image: 'image',
  unsupported: 'unknown',
};

export interface FileToIndex {
  libraryId: string;
  /** The path below the folder of uploaded files. */
  name: string;
  /** The entry that the file has by now. */
  entry: EntryRow | undefined;
  batchId: string;
}

/** Replaces what was found in a file before, in one step; until then that stays. Answers the file's entry. */
export async function indexFile(
  file: FileToIndex,
  { content, stamp, readAt }: ReadFile,
  signal: AbortSignal,
): Promise<EntryRow> {
  const entry = describe(file, content.mediaType, content.texts[0]);
  await replaceChunksOf(entry, content, {
    readAt,
    signal,
    async accept(count) {
      // Meanwhile the user may have deleted it.
      await stampOf(rawFile(file.libraryId, file.name));
      if (isLeftOut(file.libraryId, entry.source_path!)) throw new Error('The entry was deleted');
      signal.throwIfAborted();
      upsertEntry(withMarks(entry, marksOf({ content, stamp, readAt }, count)));
    },
  });
  return entry;
}

/** A file that can't be read has an entry that says so: the user sees it there, and can delete it. */
export async function keepUnread(file: FileToIndex, { code: reason }: FileError): Promise<void> {
  const stamp = await stampOf(rawFile(file.libraryId, file.name));
  const entry = file.entry ?? describe(file, MEDIA_TYPES[fileKind(file.name)]);
  upsertEntry(withMarks(entry, { index_failed: { reason, ...stamp } }));
}

function describe(file: FileToIndex, mediaType: MediaType, text = ''): EntryRow {
  const now = new Date().toISOString();
  return {
    id: file.entry?.id ?? randomUUID(),
    library_id: file.libraryId,
    source_path: storedPath(rawFile(file.libraryId, file.name)),
    extracted_path: null,
    content_summary: text.trim() ? text.slice(0, SUMMARY_CHARS) : `[${mediaType}] ${file.name}`,
    metadata_json: JSON.stringify({ filename: file.name, media_type: mediaType }),
    batch_id: file.batchId,
    created_at: file.entry?.created_at ?? now,
    updated_at: now,
  };
}

/** What is noted of a file that was read, and in which so many pieces were found. */
export const marksOf = ({ content, stamp, readAt }: ReadFile, count: number) => ({
  index_empty: count > 0 ? undefined : stamp,
  index_read: count > 0 ? { ...stamp, at: readAt } : undefined,
  index_partial: content.pictures.some(({ text }) => text === null) || undefined,
});

/** The entry with what is noted of its file; a mark without a value goes. */
export function withMarks(
  entry: EntryRow,
  marks: Pick<EntryMetadata, 'index_empty' | 'index_failed' | 'index_partial' | 'index_read'>,
): EntryRow {
  const metadata = { ...readRecord<EntryMetadata>(entry.metadata_json), ...marks };
  return { ...entry, metadata_json: JSON.stringify(metadata) };
}
