/*
 * Answers a page's searches in one shape, for a single library or across all of them. Semantic and
 * hybrid questions go to the search of contents, whose hits get camel-case keys; other types are
 * looked up in the entry rows alone, without waiting for that search.
 */
import { findEntryRows, listLibraryRows } from '../../../models/libraries.ts';
import { camelKeys } from '../../../shared/camelKeys.ts';
import type { LibraryHit, LibrarySearch } from '../../../shared/records/libraries.ts';
import { asEntry } from './entries.ts';
import { asStored } from './folder.ts';
import { refuseOtherIds } from './manage.ts';
import { searchAllLibraries, searchLibrary } from './search.ts';

interface Question {
  query: string;
  queryType: string;
  limit: number;
}

export async function searchLibraryForPage(
  libraryId: string,
  { query, queryType, limit }: Question,
): Promise<LibrarySearch> {
  refuseOtherIds(libraryId);
  // The answer then says "keyword", whatever type was asked for.
  if (!looksInside(queryType)) return searchSummaries(query, limit, libraryId);
  const { entries } = await searchLibrary(libraryId, query, queryType, limit);
  return { query, queryType, entries: camelKeys(entries) as LibraryHit[] };
}

/** Every entry comes with the name of its library. */
export async function searchAllForPage({ query, queryType, limit }: Question): Promise<LibrarySearch> {
  const names = new Map(listLibraryRows().map(({ id, name }) => [id, name]));
  // Rows are limited before those without a listed library are dropped: 10 rows with 2 such give
  // 8. Hits from inside stay, and show the library's id where its name is missing.
  const found = looksInside(queryType)
    ? (camelKeys((await searchAllLibraries(query, queryType, limit)).entries) as LibraryHit[])
    : searchSummaries(query, limit).entries.filter(({ libraryId }) => names.has(libraryId));
  const entries = found.map(hit => ({ ...hit, libraryName: names.get(hit.libraryId) ?? hit.libraryId }));
  // Unlike the search of one library, this gives back the type as it was asked.
  return { query, queryType, entries };
}

/**
 * An unknown or empty type is not refused but searched by summaries.
 */
const looksInside = (queryType: string): boolean => queryType === 'semantic' || queryType === 'hybrid';

/** Looks through the names and summaries of entries alone; the latest changed come first. */
function searchSummaries(query: string, limit: number, libraryId: string | null = null): LibrarySearch {
  const rows = findEntryRows(asStored(query), { libraryId, limit, newestFirst: true });
  const entries = rows.map(asEntry).map(entry => ({
    id: entry.id,
    libraryId: entry.libraryId,
    sourcePath: entry.sourcePath,
    contentSummary: entry.contentSummary,
    metadata: entry.metadata,
    batchId: entry.batchId,
  }));
  return { query, queryType: 'keyword', entries };
}
