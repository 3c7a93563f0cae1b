/*
 * Serves the look-ups that agents make while a run goes on. What they may reach is the on-demand
 * list of the snapshot stored for the execution and node, not the node's present policies.
 * Searching and reading each word a query for the record and pass a callback to lookUp, which
 * checks the reference, runs the callback and records the outcome. Errors thrown by the callback
 * become results with a text that the agent can read.
 */
import { addKnowledgeCall } from '../../../models/knowledgeCalls.ts';
import { getSnapshot } from '../../../models/knowledgeSnapshots.ts';
import type { KnowledgeScope } from '../../../runtime/tools/map/types.ts';
import type { Citation, KnowledgeSnapshot, LookUpResult } from '../../../shared/records/nodeKnowledge.ts';
import { MAX_PAGE_BYTES, readPage } from './page.ts';
import { nameSource } from './promptBlock.ts';
import { openReference } from './readReference.ts';
import { cite, labelOf, searchRef } from './sources.ts';

const DEFAULT_HITS = 5;
const MAX_HITS = 20;

type Reference = KnowledgeSnapshot['onDemand'][number];

/** What the agents of a run may look up. */
export const listOnDemand = ({ executionId, nodeId }: KnowledgeScope): Reference[] =>
  (getSnapshot(executionId, nodeId)?.onDemand ?? []).map(({ dataRefId, kind, refId, alias, query }) => ({
    dataRefId,
    kind,
    refId,
    alias,
    query,
  }));

/** Looks for something in one of them. Every look-up is kept, with what it has found. */
export function searchOnDemand(
  scope: KnowledgeScope,
  { dataRefId, query, limit }: { dataRefId: string; query: string; limit?: unknown },
): Promise<LookUpResult> {
  const words = query.trim();
  // A missing, unreadable or zero limit becomes 5; 2.9 becomes 2, -3 becomes 1 and 50 becomes 20.
  const count = Math.min(MAX_HITS, Math.max(1, Math.floor(Number(limit)) || DEFAULT_HITS));
  return lookUp(scope, { dataRefId, query: words, deed: 'search' }, async ref => {
    // Thrown inside the callback, so that the refused search is recorded too, and only after the
    // reference itself has been checked.
    if (!words) throw new NotAllowed('On-demand knowledge query must not be empty');
    const sources = await searchRef(ref, words, count);
    return { sources, text: describe(sources) };
  });
}

/** Reads a page of one of them. */
export function readOnDemand(
  scope: KnowledgeScope,
  request: { dataRefId: string; entryId?: string | null; offset?: unknown; limit?: unknown },
): Promise<LookUpResult> {
  const { dataRefId, entryId = null, offset = 0, limit = 200 } = request;
  // Needed just for the wording of the record; lookUp checks the reference again. One that isn't
  // on the list leaves this undefined, and the record then names the dataRefId.
  const refId = listOnDemand(scope).find(ref => ref.dataRefId === dataRefId)?.refId;
  const query = `read:${entryId ?? refId ?? dataRefId}:offset=${offset}:limit=${limit}`;
  return lookUp(scope, { dataRefId, query, deed: 'read' }, async ref => {
    const { text, ...source } = await openReference(ref, entryId);
    const page = await readPage(text, offset, limit);
    const { start, end, totalLines, truncated, lineTruncated } = page;
    const header = [
      `SOURCE dataRefId=${dataRefId} entryId=${source.entryId}`,
      `lines ${start + 1}-${end}/${totalLines}`,
      `nextOffset=${end}`,
      `truncated=${truncated}`,
      ...(lineTruncated ? ['lineTruncated=true'] : []),
    ].join('; ');
    // A page of nothing but white space cites no source, which makes lookUp answer 'empty' though
    // the read succeeded.
    const isEmpty = page.text.trim() === '';
    const cited = {
      ...source,
      snippet: page.text,
      chunkId: null,
      score: null,
      indexedAt: null,
      method: 'read',
    };
    return {
      sources: isEmpty ? [] : [cite(ref, cited)],
      text: `[${header}]\n${isEmpty ? 'No content.' : page.text}`,
    };
  });
}

/** What was asked for wrongly; other failures are told with the reference that they are about. */
class NotAllowed extends Error {}

async function lookUp(
  scope: KnowledgeScope,
  { dataRefId, query, deed }: { dataRefId: string; query: string; deed: 'search' | 'read' },
  look: (ref: Reference) => Promise<Pick<LookUpResult, 'sources' | 'text'>>,
): Promise<LookUpResult> {
  const ref = listOnDemand(scope).find(each => each.dataRefId === dataRefId);
  let result: LookUpResult;
  try {
    // Inside the try, so that a refusal takes the same way into the result and the record as a
    // failed look-up.
    if (!ref) throw new NotAllowed(`Knowledge reference is not allowed for on-demand ${deed}: ${dataRefId}`);
    const found = await look(ref);
    const status = found.sources.length > 0 ? 'ok' : 'empty';
    result = { success: true, status, ...found, error: null };
  } catch (error) {
    const { message } = error as Error;
    const isRefused = error instanceof NotAllowed || !ref;
    const text = isRefused ? message : `On-demand knowledge ${deed} failed for ${labelOf(ref)}: ${message}`;
    result = { success: false, status: 'error', sources: [], text, error: text };
  }
  const { status, error, sources } = result;
  // Reached after success and failure alike, and awaited look-ups are over by then, so the record
  // holds the final status.
  addKnowledgeCall(scope.executionId, { caller: scope.caller, dataRefId, query, status, error, sources });
  return result;
}

/** As much as a page takes; the record of the look-up holds it all. */
function describe(sources: Citation[]): string {
  if (sources.length === 0) return 'No matching knowledge sources.';
  const parts: string[] = [];
  let bytes = 0;
  for (const [index, source] of sources.entries()) {
    const part = `[${index + 1}] ${nameSource(source)}\n${source.snippet}`;
    // The extra byte is the line break that join puts before each part but the first.
    bytes += Buffer.byteLength(part) + (index > 0 ? 1 : 0);
    if (bytes > MAX_PAGE_BYTES) {
      // Counts the current source as well: if the third of five goes over the limit, 3 are
      // reported as omitted.
      const left = sources.length - index;
      parts.push(
        `[${left} additional sources omitted from this text; structured sources retain exact snippets]`,
      );
      break;
    }
    parts.push(part);
  }
  return parts.join('\n');
}
