import { describeFault, fetchOutside, OutsideFault, readBytes } from '../../../shared/outside/index.ts';
import type { SearchSource } from '../../../shared/records/runtime.ts';
import { DEFAULT_SEARCH_RESULTS } from '../../../shared/rules/limits.ts';
import { loadRuntime } from '../../../storage/settings/index.ts';
import { ToolFailure } from '../../session/toolRegistry.ts';
import { isCount, parameters, TEXT, type ToolFamily, textOf } from '../definition.ts';
import { buildSearchRequest } from './request.ts';
import { describeResults } from './results.ts';

const TIMEOUT_MS = 15_000;
/** A page of results has some kilobytes. */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/** Its sentence is one of ours and holds no key. */
class SearchError extends Error {}

export const webSearchTools: ToolFamily = () => ({
  web_search: {
    gate: 'search',
    description:
      'Search the web using the configured endpoint(s) for up-to-date information not in your knowledge base. Results contain titles, URLs, and snippets, not full page contents; cite URLs and do not claim to have read a full page from its snippet.',
    parameters: parameters({ query: TEXT }),
    // The user has set how many there are.
    ignores: isCount,
    execute: ({ query }) => searchWeb(textOf(query)),
  },
});

/** Asks the user's sources in their order until one answers. */
async function searchWeb(query: string): Promise<string> {
  const { webSearch } = loadRuntime();
  if (!webSearch?.enabled) {
    throw new ToolFailure(
      'Web search is not configured. Please ask the admin to configure a search endpoint in Settings.',
    );
  }
  const sources = (webSearch.sources ?? []).filter(source => source.enabled !== false);
  if (sources.length === 0) {
    throw new ToolFailure('Web search is not configured. Please add a search source in Settings.');
  }
  const failures: string[] = [];
  for (const source of sources) {
    const name = source.name || source.id;
    try {
      const results = await askSource(source, query, webSearch.maxResults || DEFAULT_SEARCH_RESULTS);
      return sources.length > 1 ? `[Via ${name}]\n${results}` : results;
    } catch (error) {
      const { message } = error as Error;
      if (webSearch.fallbackEnabled === false)
        throw new ToolFailure(`Web search failed (${name}): ${message}`);
      failures.push(`${name}: ${message}`);
    }
  }
  throw new ToolFailure(`Web search failed. Errors: ${failures.join('; ')}`);
}

/** Fails with sentences of its own: those of the platform may hold the address or a header, and so the key. */
async function askSource(source: SearchSource, query: string, maxResults: number): Promise<string> {
  const request = attempt(
    () => buildSearchRequest(source, query),
    "the source's address, headers or request body are not valid",
  );
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const hasKey = Boolean(source.authValue || source.apiKey || source.headers);
    const body = await exchange(request, hasKey, signal);
    const answer: unknown = attempt(() => JSON.parse(body), 'the answer is not JSON');
    return describeResults(answer, maxResults);
  } catch (error) {
    if (error instanceof SearchError) throw error;
    if (signal.aborted) throw new SearchError(`no answer within ${TIMEOUT_MS / 1000} seconds`);
    if (error instanceof OutsideFault) {
      const isTooLarge = error.code === 'TOO_LARGE';
      throw new SearchError(isTooLarge ? 'the answer is larger than any search result' : error.message);
    }
    throw new SearchError(describeFault(error, new URL(request.url).host));
  }
}

/** Sends a request and answers the text that came back; a key goes to the host that the user gave it for, and no other. */
async function exchange(request: Request, staysOnHost: boolean, signal: AbortSignal): Promise<string> {
  const { url, method, headers } = request;
  const body = method === 'GET' ? undefined : await request.bytes();
  const response = await fetchOutside(url, { method, headers, body, signal, staysOnHost });
  if (response.ok) return (await readBytes(response, MAX_ANSWER_BYTES)).toString();
  await response.body?.cancel();
  throw new SearchError(`HTTP ${response.status}`);
}

function attempt<Result>(work: () => Result, failure: string): Result {
  try {
    return work();
  } catch {
    throw new SearchError(failure);
  }
}
