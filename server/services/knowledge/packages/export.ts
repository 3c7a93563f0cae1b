import { readFile } from 'node:fs/promises';
import type { Readable } from 'node:stream';
import { type EntryRow, type LibraryRow, listEntryRows } from '../../../models/libraries.ts';
import { isLeftOut } from '../../../models/libraryFiles.ts';
import { type ArchiveMember, packArchive } from '../../../shared/archives/index.ts';
import { envWithoutKeys, isEnvFile } from '../../../shared/keys/index.ts';
import { membersOf } from '../libraries/exportZip.ts';
import { existingLibrary } from '../libraries/manage.ts';
import { vectorStore } from '../store/index.ts';
import { packageEntry } from './paths.ts';
import { FORMAT, MANIFEST, ROWS, textsOf, vectorsOf } from './read.ts';
import { Stage } from './stage.ts';

/** What packages hold of a library. */
export interface PackedLibrary {
  row: LibraryRow;
  entries: EntryRow[];
  /** What was found in its files; none when that is nothing. */
  found: ArchiveMember[];
  files: ArchiveMember[];
}

/** A library with its files and all that was found in them, for another workbench. */
export async function packLibrary(id: string): Promise<{ archive: Readable; name: string }> {
  const { name, description } = existingLibrary(id);
  const stage = new Stage();
  try {
    const packed = await collectLibrary(id, stage);
    const library = { id, name, description: description ?? '' };
    const archive = packArchive([
      { path: MANIFEST, text: JSON.stringify({ format: FORMAT, version: 1, library }, null, 2) },
      { path: ROWS, text: rowsText([packed]) },
      ...packed.found,
      ...packed.files,
    ]);
    archive.once('close', () => stage.remove());
    return { archive, name: `${name || id}.vnxlib` };
  } catch (error) {
    await stage.remove();
    throw error;
  }
}

/** The stage has to stay until all was read. */
export async function collectLibrary(
  id: string,
  stage: Stage,
  { withFound = true } = {},
): Promise<PackedLibrary> {
  const row = existingLibrary(id);
  const entries = listEntryRows(id).flatMap(entry => packageEntry(id, entry) ?? []);
  return {
    row,
    entries,
    found: withFound ? await collectFound(id, entries, stage) : [],
    // Whoever takes them in would find what was deleted here.
    files: await Promise.all(
      ((await membersOf(id, `libraries/${id}`)) ?? [])
        .filter(({ path }) => !isLeftOut(id, path))
        .map(withoutOwnKeys),
    ),
  };
}

/** Nobody searches the settings of programs, so nothing else tells what stands in them. */
async function withoutOwnKeys(member: ArchiveMember): Promise<ArchiveMember> {
  if (!member.file || !isEnvFile(member.path)) return member;
  const text = envWithoutKeys(await readFile(member.file, 'latin1'), () => false);
  return { ...member, text: Buffer.from(text, 'latin1') };
}

/** The pieces of each file, with their vectors when all have one, else only as texts. */
async function collectFound(libraryId: string, entries: EntryRow[], stage: Stage): Promise<ArchiveMember[]> {
  const states = await vectorStore.entryStates(libraryId);
  const whole = new Set<string>();
  const others = new Set<string>();
  for (const { id } of entries) {
    const state = states.get(id);
    if (state) (state.holes + state.stale === 0 ? whole : others).add(id);
  }
  const vectors = { path: vectorsOf(libraryId), file: stage.path(`${libraryId}.json`) };
  const texts = { path: textsOf(libraryId), file: stage.path(`${libraryId}-texts.json`) };
  const hasVectors = (await vectorStore.exportChunksByLibrary(libraryId, whole, vectors.file)) > 0;
  const hasTexts = (await vectorStore.exportTextsByLibrary(libraryId, others, texts.file)) > 0;
  return [...(hasVectors ? [vectors] : []), ...(hasTexts ? [texts] : [])];
}

/** The rows of libraries in one text, which is never in the memory as a whole. */
export function* rowsText(libraries: PackedLibrary[]): Generator<string> {
  yield `{"libraries":${JSON.stringify(libraries.map(({ row }) => row))},"entries":[`;
  let separator = '';
  for (const { entries } of libraries) {
    for (const entry of entries) {
      yield separator + JSON.stringify(entry);
      separator = ',';
    }
  }
  yield ']}';
}
