/*
 * Answers a page's question with findings from libraries and from knowledge base documents,
 * searched side by side. The app's scopes decide whether named parts or everything is searched.
 * asFinding and docFinding then bring both kinds of hits into one shape with a source label, so
 * that they can be joined in one list and cut to the limit.
 */
import type { KnowledgeFinding as Finding } from '../../../shared/records/appBridge.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import {
  type KbHit,
  searchAllLibraries,
  searchKb,
  searchKbScoped,
  searchLibrary,
} from '../../knowledge/index.ts';
import type { FoundEntry } from '../../knowledge/libraries/search.ts';
import { knowledgeDocScope, knowledgeScope } from '../permissions/index.ts';
import { fault } from './faults.ts';

const RESULTS = 8;
const MAX_RESULTS = 50;

interface KnowledgeWish {
  query?: unknown;
  limit?: unknown;
}

/** What fits the question, of all that the user knows or of what the app has brought along. */
export async function queryKnowledge(app: Job, wish: KnowledgeWish): Promise<Finding[]> {
  const query = String(wish.query ?? '').trim();
  if (!query) throw fault('INVALID_ARGUMENT', 'queryMissing');
  // Text that is no number gives 8, and so does 0, which `||` takes for missing. The rest is held
  // between 1 and 50: '-3' gives 1, '200' gives 50.
  const limit = Math.min(Math.max(Number.parseInt(String(wish.limit), 10) || RESULTS, 1), MAX_RESULTS);
  const libraries = knowledgeScope(app);
  const docs = knowledgeDocScope(app);

  // An empty list is truthy and so searches no library at all; only a missing list opens all of
  // them. The same holds for `docs` below.
  const entries = libraries
    ? libraries.map(id =>
        unlessBroken(async () =>
          (await searchLibrary(id, query, 'hybrid', limit)).entries.map(asFinding(`library:${id}`)),
        ),
      )
    : [searchAllLibraries(query, 'hybrid', limit).then(found => found.entries.map(asFinding('library')))];
  const texts = unlessBroken(async () =>
    docs
      ? (await searchKbScoped(docs, query, limit)).map(hit => docFinding(hit, `kb:${hit.docId}`))
      : (await searchKb(query, limit)).map(hit => docFinding(hit, 'kb')),
  );
  // Promise.all keeps the order of the searches, so library findings come first and documents fill
  // what is left: with a limit of 8 and 6 library findings, at most 2 documents remain.
  return (await Promise.all([...entries, texts])).flat().slice(0, limit);
}

const asFinding =
  (source: string) =>
  ({ id, source_path, content_summary, match_text }: FoundEntry): Finding => ({
    title: source_path || id,
    snippet: content_summary || match_text || '',
    source,
  });

const docFinding = ({ docId, source_path, text }: KbHit, source: string): Finding => ({
  title: docId || source_path,
  snippet: text ?? '',
  source,
});

/** One part of the knowledge that can't be searched doesn't keep the rest back. */
async function unlessBroken(search: () => Promise<Finding[]>): Promise<Finding[]> {
  try {
    return await search();
  } catch (error) {
    console.warn('[AppBridge] KB 检索失败:', (error as Error).message);
    return [];
  }
}
