/*
 * Repairs the search index of all libraries in one pass. Duplicates are forgotten first, then
 * chunks without an entry are deleted, and `examine` sorts the remaining entries into orphans,
 * which it forgets, and patients, which `healAll` treats one after another. A shared record of
 * counts passes through all steps and is the answer. An entry that fails is counted and logged and
 * the pass goes on, whereas an abort of the given signal ends it.
 */
import { broadcast } from '../../../../events/sse.ts';
import { type EntryRow, getEntryRow, listEntryRows } from '../../../../models/libraries.ts';
import { canEmbed } from '../../../../runtime/embeddings/index.ts';
import { type FileReader, openFileReader } from '../../reading/index.ts';
import { vectorStore } from '../../store/index.ts';
import { forgetEntry } from '../entries.ts';
import { deleteInPortions, idsOfWaitingChunks } from '../indexing/chunks.ts';
import { endOf } from '../indexing/runs.ts';
import { renewNeighbours } from '../neighbours.ts';
import { embedAgain, readAgain } from './healEntry.ts';
import { diagnose, duplicatesIn } from './triage.ts';

/** An entry that needs more than it has in the index. */
interface Patient {
  entry: EntryRow;
  /**
   * Without chunks there is nothing to embed again, so the file has to be read.
   */
  hasChunks: boolean;
  isPoisoned: boolean;
}

const LOGGED_EVERY = 100;

/**
 * Brings the index of all libraries up to date: entries that are double or whose files are gone leave it, and others get
 * what they lack. As long as the models are missing, a missing vector is nothing to heal.
 */
export async function healLibraryVectors(signal: AbortSignal) {
  const entries = listEntryRows();
  const done = {
    healed: 0,
    empty: 0,
    failed: 0,
    dupes: 0,
    orphans: 0,
    orphanChunks: 0,
    total: entries.length,
  };
  if (entries.length === 0) return done;
  for (const entry of duplicatesIn(entries)) {
    await forgetEntry(entry.library_id, entry.id);
    done.dupes++;
  }
  done.orphanChunks = await deleteInPortions(limit => {
    // Read anew for each portion: entries can be added while an earlier one is being deleted, and
    // with an old list their chunks would pass for orphans. Ids of waiting chunks are spared as
    // well.
    const ids = listEntryRows().map(({ id }) => id);
    return vectorStore.deleteOrphanChunks([...ids, ...idsOfWaitingChunks()], limit);
  });
  const patients = await examine(done, signal);
  if (patients.length > 0) {
    console.log(`[LibraryEngine] ${patients.length} entries to heal`);
    await healAll(patients, done, signal);
  }
  // The total is set to zero for this test, as it would otherwise cause a log line even when
  // nothing was done.
  if (Object.values({ ...done, total: 0 }).some(count => count > 0))
    console.log('[LibraryEngine] 自愈:', JSON.stringify(done));
  return done;
}

type Counts = Awaited<ReturnType<typeof healLibraryVectors>>;

async function examine(done: Counts, signal: AbortSignal): Promise<Patient[]> {
  const hasModels = canEmbed();
  const poisoned = hasModels ? await vectorStore.chunkEntriesWithPoisonNorm() : new Set<string>();
  const states = await vectorStore.entryStates();
  const patients: Patient[] = [];
  for (const entry of listEntryRows()) {
    signal.throwIfAborted();
    const state = states.get(entry.id);
    const isPoisoned = poisoned.has(entry.id);
    // With models, two holes and nothing stale are enough. An entry without any state isn't
    // counted here unless it is poisoned; `diagnose` gets the missing state and judges it.
    const lacksVectors = hasModels && (isPoisoned || Boolean(state && state.stale + state.holes > 0));
    try {
      const diagnosis = await diagnose(entry, state, lacksVectors);
      if (diagnosis === 'ill') patients.push({ entry, hasChunks: state !== undefined, isPoisoned });
      // Only orphans go on to be forgotten; the ill are queued above, and any other diagnosis
      // needs nothing.
      if (diagnosis !== 'orphan') continue;
      await forgetEntry(entry.library_id, entry.id);
      done.orphans++;
    } catch (error) {
      fail(entry, error as Error, done);
    }
  }
  return patients;
}

async function healAll(patients: Patient[], done: Counts, signal: AbortSignal): Promise<void> {
  // One reader serves all patients and is disposed of when this function is left, also by an
  // error.
  await using reader = openFileReader();
  const changed = new Map<string, string[]>();
  for (const [index, patient] of patients.entries()) {
    signal.throwIfAborted();
    const { library_id: libraryId, id } = patient.entry;
    try {
      // Either signal stops this entry: that of the whole pass or that of its library.
      const found = await heal(patient, reader, AbortSignal.any([signal, endOf(libraryId)]));
      done[found ? 'healed' : 'empty']++;
      // Collected per library, so that neighbours are renewed once at the end instead of after
      // each entry. Entries in which nothing was found are included.
      changed.set(libraryId, [...(changed.get(libraryId) ?? []), id]);
    } catch (error) {
      // If the whole pass was aborted, the error isn't the entry's fault and ends the loop. If
      // only the library's signal was, the entry counts as failed and the next one follows.
      signal.throwIfAborted();
      fail(patient.entry, error as Error, done);
    }
    if ((index + 1) % LOGGED_EVERY === 0) console.log(`[LibraryEngine] ${index + 1}/${patients.length}`);
  }
  for (const [libraryId, ids] of changed) {
    await renewNeighbours(libraryId, ids, signal);
    broadcast('library_graph_updated', { libraryId });
  }
}

/** Answers whether there is anything by which the entry is found. */
async function heal(
  { entry, hasChunks, isPoisoned }: Patient,
  reader: FileReader,
  signal: AbortSignal,
): Promise<boolean> {
  // The entry may have been deleted since it was examined; it then counts as empty.
  if (!getEntryRow(entry.library_id, entry.id)) return false;
  // Chunks that exist are embedded again first; the file is read only when that doesn't succeed.
  if (hasChunks && (await embedAgain(entry.id, isPoisoned, signal))) return true;
  signal.addEventListener('abort', reader.end);
  try {
    return (await readAgain(entry, reader, signal)) > 0;
  } finally {
    // The reader is shared: a listener left behind would end it during a later patient if this
    // library's signal were aborted then.
    signal.removeEventListener('abort', reader.end);
  }
}

function fail({ id }: EntryRow, { message }: Error, done: Counts): void {
  done.failed++;
  console.warn(`[LibraryEngine] 自愈 ${id} 失败:`, message);
}
