/*
 * Opens the text behind a reference so that it can be read page by page. The kind decides the way:
 * a document is loaded whole, while a library needs the id of one of its entries. Both give the
 * text as a list of one piece, which readPage takes like a stream, and both throw when there is
 * nothing to open.
 */
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { type EntryRow, getEntryRow } from '../../../models/libraries.ts';
import { decodeText } from '../../../shared/encoding.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { findDocument, loadContent, ownFile } from '../../knowledge/index.ts';
import type { Reference } from './sources.ts';

/** Sources that are text as they are. */
const TEXT_FILES = '.txt .md .markdown .json .csv .log .py .js .ts .html .css .yaml .yml .xml'.split(' ');

interface Readable {
  entryId: string;
  sourcePath: string | null;
  text: AsyncIterable<string> | Iterable<string>;
}

/** The text of a document, or of one entry of a library. */
export async function openReference({ kind, refId }: Reference, entryId: string | null): Promise<Readable> {
  if (kind === 'kb') {
    // Null stands for the document itself. Any other id is refused, so one allowed reference can't
    // open a second document.
    if (entryId !== null && entryId !== refId) {
      throw new Error(`KB entry ${entryId} does not match allowed document ${refId}`);
    }
    const doc = findDocument(refId);
    if (!doc) throw new Error(`KB document not found: ${refId}`);
    // A document d1 in folder a becomes "kb:a/d1"; with an empty folder it is "kb:d1".
    const sourcePath = `kb:${doc.folder && `${doc.folder}/`}${refId}`;
    return { entryId: refId, sourcePath, text: [await loadContent(doc.dir)] };
  }
  if (!entryId) throw new Error('entryId is required for library on-demand reads');
  const entry = getEntryRow(refId, entryId);
  if (!entry) throw new Error(`Library entry not found in allowed library: ${entryId}`);
  return { entryId: entry.id, sourcePath: entry.source_path, text: await textOfEntry(entry) };
}

/** Only files that the library keeps are read: a row can name any other. */
async function textOfEntry(entry: EntryRow): Promise<Readable['text']> {
  const { library_id: libraryId, source_path: source, extracted_path: extracted } = entry;
  const isText = TEXT_FILES.includes(extname(source ?? '').toLowerCase());
  // When ownFile gives nothing for the source, the extracted content is tried next, and the
  // entry's summary comes last.
  const file = isText ? ownFile(libraryId, source, 'raw') : null;
  if (file) return [decodeText(await readFile(file))];
  const content = extracted && ownFile(libraryId, `${extracted}/content.json`, 'extracted');
  return [content ? contentOf(JSON.parse(await readFile(content, 'utf8'))) : (entry.content_summary ?? '')];
}

function contentOf(value: unknown): string {
  const { text, content } = isRecord(value) ? value : {};
  // The first string wins, even an empty one; without any, the whole value is shown as indented
  // JSON.
  const found = [value, text, content].find(each => typeof each === 'string');
  return (found as string | undefined) ?? JSON.stringify(value, null, 2);
}
