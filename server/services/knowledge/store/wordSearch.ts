import type { Database } from 'better-sqlite3';
import { bestPlaces, searchWords } from '../../../shared/rules/text/searchWords.ts';
import { type EntryKeywordHit, KB_LIBRARY_ID } from './records.ts';
import { containing, within } from './search.ts';

/** Of a question whose words are searched one by one. */
const MAX_WORDS = 20;

/** The files in whose chunks the words of a question stand, in whatever order, each with the best of these chunks. */
export function searchChunksByWords(
  db: Database,
  question: string,
  { libraryId, limit = 20 }: { libraryId?: string | null; limit?: number } = {},
): EntryKeywordHit[] {
  const chunks = new Map<number, { rowid: number; words: number[] }>();
  for (const [word, text] of searchWords(question).slice(0, MAX_WORDS).entries()) {
    const { from, condition, values } = containing(db, text);
    const rowids = db
      .prepare(
        `SELECT chunks.rowid FROM ${from} WHERE ${condition} AND chunks.library_id ${within(libraryId)}`,
      )
      .pluck()
      .all({ ...values, libraryId: libraryId || KB_LIBRARY_ID }) as number[];
    for (const rowid of rowids) {
      const chunk = chunks.get(rowid);
      if (chunk) chunk.words.push(word);
      else chunks.set(rowid, { rowid, words: [word] });
    }
  }
  const read = db.prepare('SELECT entry_id, library_id, text FROM chunks WHERE rowid = ?');
  const hits = new Map<string, EntryKeywordHit>();
  for (const { rowid } of bestPlaces(question, [...chunks.values()])) {
    const hit = read.get(rowid) as EntryKeywordHit;
    if (!hits.has(hit.entry_id)) hits.set(hit.entry_id, hit);
    if (hits.size === limit) break;
  }
  return [...hits.values()];
}
