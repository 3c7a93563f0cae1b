/*
 * Turns the JSON of an unpacked package into a library row and entry rows that fit this workbench.
 * Sizes are checked on the open archive, before unpacking; then the manifest yields the id by
 * which the rows are filtered. Fields that aren't strings become null, and paths are rewritten for
 * the local library folder. Content that breaks the rules is refused with 400, JSON that can't be
 * read with 500.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { EntryRow, LibraryRow } from '../../../models/libraries.ts';
import type { OpenArchive } from '../../../shared/archives/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { readJsonLists } from '../../../shared/readJsonLists.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { libraryDir } from '../libraries/folder.ts';
import { KB_LIBRARY_ID } from '../store/index.ts';
import { restoreEntry } from './paths.ts';

export const FORMAT = 'vantrel-library';
export const MANIFEST = 'manifest.json';
export const ROWS = 'libraries-dbrows.json';
export const vectorsOf = (id: string): string => `library-vectors/${id}.json`;
/** What was read in the files that have no vectors. */
export const textsOf = (id: string): string => `library-texts/${id}.json`;

/** Of what is read into the memory: more than any library needs. */
const MAX_BYTES = new Map([
  [MANIFEST, 1024 ** 2],
  [ROWS, 256 * 1024 ** 2],
]);

type Manifest = Pick<LibraryRow, 'id' | 'name' | 'description'>;

const invalid = (reason: string) =>
  new Refusal(400, `无效的 .vnxlib 包：${reason}`, { code: 'LIB_PACKAGE_INVALID' });

/** What JSON it should be isn't any. */
function damaged(error: unknown): never {
  throw new Refusal(500, messageOf(error), { code: 'LIB_PACKAGE_DAMAGED', cause: error });
}

/** Refuses a package before it is unpacked. */
export function refuseTooLarge({ entries }: OpenArchive): void {
  // Members without a limit are compared with infinity and pass; a manifest of exactly 1,048,576
  // bytes still does, one byte more doesn't.
  const large = entries.find(({ path, bytes }) => bytes > (MAX_BYTES.get(path) ?? Number.POSITIVE_INFINITY));
  if (large) throw invalid(`${large.path} 过大`);
}

/** Whether a library that comes from elsewhere may be called so. */
export const isPackageId = (id: unknown): id is string =>
  typeof id === 'string' && /^[\w-]+$/.test(id) && id !== KB_LIBRARY_ID;

/** Which library an unpacked package holds. */
export async function readManifest(folder: string): Promise<Manifest> {
  const file = join(folder, MANIFEST);
  if (!existsSync(file)) throw invalid('缺少 manifest.json');
  const manifest: unknown = await readFile(file, 'utf8').then(JSON.parse).catch(damaged);
  // Another format makes this `false`, which is no record either, so a wrong format and a missing
  // library end in the same refusal.
  const library = isRecord(manifest) && manifest.format === FORMAT && manifest.library;
  if (!isRecord(library) || !library.id) throw invalid(`format 不是 ${FORMAT}`);
  const { id, name, description } = library;
  if (!isPackageId(id)) throw invalid('图谱 id 非法');
  // An empty name gives way to the id, whereas an empty description is kept.
  return { id, name: textOf(name) || id, description: textOf(description) ?? '' };
}

/** The rows of a library as they are stored here. */
export async function readRows(
  folder: string,
  manifest: Manifest,
): Promise<{ library: LibraryRow; entries: EntryRow[] }> {
  const { id } = manifest;
  const libraries: Record<string, unknown>[] = [];
  const entries: EntryRow[] = [];
  let isAnySkipped = false;
  for await (const [member, row] of rowsIn(join(folder, ROWS))) {
    // Rows of other libraries are passed over without a warning; only entries of this one count as
    // skipped.
    if (member === 'libraries' && row.id === id) libraries.push(row);
    if (member !== 'entries' || row.library_id !== id) continue;
    // Null if the file can't be placed below `raw` of this library. An entry without an id is
    // dropped too.
    const entry = restoreEntry(id, entryOf(row));
    if (entry?.id) entries.push(entry);
    else isAnySkipped = true;
  }
  if (isAnySkipped) console.warn(`[LibraryTemplate] ${id} 跳过无法重定位到本库的条目`);
  const now = new Date().toISOString();
  // The first matching row wins. Without one the manifest steps in, so `schema_json` is null and
  // both times are now.
  const [row = { ...manifest }] = libraries;
  const library = {
    id,
    name: textOf(row.name) || manifest.name,
    description: textOf(row.description),
    path: libraryDir(id),
    schema_json: textOf(row.schema_json),
    created_at: textOf(row.created_at) ?? now,
    updated_at: textOf(row.updated_at) ?? now,
  };
  return { library, entries };
}

/**
 * Yields rows as they are read. A package without this file simply has none.
 */
async function* rowsIn(file: string): AsyncGenerator<[member: string, row: Record<string, unknown>]> {
  if (!existsSync(file)) return;
  try {
    for await (const found of readJsonLists(file, ['libraries', 'entries'])) {
      for (const { member, value } of found) if (isRecord(value)) yield [member, value];
    }
  } catch (error) {
    // Reached also midway, when earlier rows were already handed out; the refusal then discards
    // what `readRows` has gathered.
    damaged(error);
  }
}

const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/**
 * The cast hides that any field may be null here; `readRows` drops entries whose id or source path
 * is.
 */
const entryOf = (row: Record<string, unknown>): EntryRow =>
  ({
    id: textOf(row.id),
    library_id: textOf(row.library_id),
    source_path: textOf(row.source_path),
    extracted_path: textOf(row.extracted_path),
    content_summary: textOf(row.content_summary),
    metadata_json: textOf(row.metadata_json),
    batch_id: textOf(row.batch_id),
    created_at: textOf(row.created_at),
    updated_at: textOf(row.updated_at),
  }) as EntryRow;
