import { listNodeKnowledge } from '../../../models/map/knowledge.ts';
import { businessOfNode, nodeContext } from '../../../models/map/nodes.ts';
import { DEFAULT_CONTEXT_LIMIT, estimateTokens } from '../../../runtime/window/tokens.ts';
import type { KnowledgePolicy } from '../../../shared/records/map.ts';
import type {
  Citation,
  KnowledgeSnapshot,
  RequiredKnowledge,
} from '../../../shared/records/nodeKnowledge.ts';
import { knowledgeFault } from '../../../shared/rules/messages/runFaults.ts';
import { promptBlock } from './promptBlock.ts';
import { fallbackQuery } from './query.ts';
import { labelOf, readFromBeginning, searchRef } from './sources.ts';

/** The share of the window that knowledge may take; the rest is for the work. */
const BUDGET_SHARE = 0.35;
const HITS_PER_REF = 8;

export interface KnowledgeRun {
  nodeId: string;
  userInput?: string | null;
  vars?: unknown;
  /** The smallest window of the agents. */
  contextLimit?: number;
  /** Whether all agents can look things up. */
  onDemandSupported?: boolean;
}

interface Found extends RequiredKnowledge {
  candidates: Citation[];
  /** They follow each other in a text, and are not worth anything by themselves. */
  isText: boolean;
}

/** Puts together what the agents of a run at a node must know and may look up. Later changes don't reach the run. */
export async function assembleKnowledge(run: KnowledgeRun): Promise<KnowledgeSnapshot> {
  const { nodeId, userInput = null, vars = null, onDemandSupported = true } = run;
  const contextLimit = Math.max(0, Math.floor(run.contextLimit ?? DEFAULT_CONTEXT_LIMIT) || 0);
  const policies = listNodeKnowledge(nodeId);
  const businessId = businessOfNode(nodeId);
  const onDemandRefs = policies.filter(({ mode }) => mode === 'on_demand').map(({ dataRefId }) => dataRefId);
  const snapshot: KnowledgeSnapshot = {
    schemaVersion: 1,
    nodeId,
    businessId,
    status: policies.length > 0 ? 'ready' : 'disabled',
    createdAt: new Date().toISOString(),
    promptBlock: '',
    policies,
    required: [],
    onDemand: [],
    onDemandSupported,
    scope: { businessId, nodeId, onDemandRefs },
    budget: { contextLimit, knowledgeTokens: 0, omittedCount: 0 },
    error: null,
  };
  if (policies.length === 0) return snapshot;
  const context = nodeContext(nodeId);
  if (!context) return { ...snapshot, status: 'error', error: `Knowledge node not found: ${nodeId}` };

  const words = fallbackQuery(context, userInput, vars);
  const asked = policies.map(({ dataRefId, kind, refId, alias, mode, query }) => ({
    mode,
    hasFocus: Boolean(query?.trim()),
    ref: { dataRefId, kind, refId, alias, query: query?.trim() || words },
  }));
  const found: Found[] = [];
  for (const { mode, ref, hasFocus } of asked) if (mode === 'required') found.push(await find(ref, hasFocus));
  const searchErrors = found.flatMap(({ error }) => error ?? []);
  const fitErrors = fitIn(found, Math.floor(contextLimit * BUDGET_SHARE));
  const errors = [...searchErrors, ...fitErrors];

  const required = found.map(({ candidates: _all, isText: _isText, ...entry }) => entry);
  const block = promptBlock(required);
  return {
    ...snapshot,
    status: errors.length > 0 ? 'error' : 'ready',
    promptBlock: block,
    required,
    onDemand: asked.flatMap(({ mode, ref }) => (mode === 'on_demand' ? [ref] : [])),
    budget: {
      contextLimit,
      knowledgeTokens: estimateTokens(block),
      omittedCount: required.reduce((sum, entry) => sum + entry.omittedCount, 0),
    },
    error: errors.join('; ') || null,
  };
}

/** Where the user has named no words and those of the run lead nowhere, the text is what is meant. */
async function find(
  ref: Omit<KnowledgePolicy, 'nodeId' | 'mode'> & { query: string },
  hasFocus: boolean,
): Promise<Found> {
  const entry = { ...ref, sources: [], omittedCount: 0, degraded: false, isText: false };
  const fail = (status: 'empty' | 'error', error: string): Found => {
    return { ...entry, status, error, candidates: [] };
  };
  try {
    const hits = await searchRef(ref, ref.query, HITS_PER_REF);
    const isText = hits.length === 0 && !hasFocus;
    const candidates = isText ? await readFromBeginning(ref) : hits;
    if (candidates.length === 0) return fail('empty', knowledgeFault(labelOf(ref), 'noSources'));
    return { ...entry, status: 'ok', error: null, candidates, isText };
  } catch (error) {
    return fail('error', `Required knowledge ${labelOf(ref)} failed: ${(error as Error).message}`);
  }
}

/**
 * Takes in as many sources as there is room for, each whole: the best one of every reference, then the others. Answers
 * what has failed, as every reference must have one.
 */
function fitIn(found: Found[], budget: number): string[] {
  const errors: string[] = [];
  const take = (entry: Found, source: Citation): boolean => {
    entry.sources.push(source);
    if (estimateTokens(promptBlock(found)) <= budget) return true;
    entry.sources.pop();
    return false;
  };
  const usable = found.filter(({ status }) => status === 'ok');
  for (const entry of usable) {
    if (take(entry, entry.candidates[0]!)) continue;
    const error = knowledgeFault(labelOf(entry), 'noRoom');
    Object.assign(entry, { status: 'error', error, omittedCount: entry.candidates.length, degraded: true });
    errors.push(error);
  }
  for (const entry of usable.filter(({ status }) => status === 'ok')) {
    for (const source of entry.candidates.slice(1)) {
      const isCutOff = entry.isText && entry.omittedCount > 0;
      if (isCutOff || !take(entry, source)) entry.omittedCount++;
    }
    entry.degraded = entry.omittedCount > 0;
  }
  return errors;
}
