/*
 * Turns the knowledge snapshot stored with a job execution into what is shown of a run. Both
 * exported functions pass the stored value through validSnapshot first and answer null when that
 * yields nothing. The fuller view spreads the same summary and adds the snapshot's details, so the
 * two agree on status and counts; its look-ups come from their own records, found by execution id.
 */
import { listKnowledgeCalls } from '../../../models/knowledgeCalls.ts';
import { validSnapshot } from '../../../models/knowledgeSnapshots.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';
import type { KnowledgeSnapshot } from '../../../shared/records/nodeKnowledge.ts';
import type { RunKnowledge, RunKnowledgeSummary } from '../../../shared/records/nodeRuns.ts';

/** What a run knows in short, as lists show it; null when nothing is known of that. */
export function summariseKnowledge({ context }: JobExecution): RunKnowledgeSummary | null {
  const snapshot = validSnapshot(context?.knowledge);
  return snapshot && summary(snapshot);
}

/** The same with all sources, and with what its agents have looked up. */
export function describeKnowledge({ id, context }: JobExecution): RunKnowledge | null {
  const snapshot = validSnapshot(context?.knowledge);
  if (!snapshot) return null;
  const { policies, required, onDemand, scope, budget } = snapshot;
  const knowledgeCalls = listKnowledgeCalls(id);
  return { ...summary(snapshot), policies, required, onDemand, scope, budget, knowledgeCalls };
}

function summary(snapshot: KnowledgeSnapshot): RunKnowledgeSummary {
  const { schemaVersion, nodeId, businessId, status, createdAt, onDemandSupported, error } = snapshot;
  const { required, onDemand } = snapshot;
  // Adds up one number per required reference: two references with 3 and 1 sources give 4, and
  // none give 0.
  const sum = (count: (entry: (typeof required)[number]) => number) =>
    required.reduce((total, entry) => total + count(entry), 0);
  const counts = {
    required: required.length,
    onDemand: onDemand.length,
    sources: sum(({ sources }) => sources.length),
    omitted: sum(({ omittedCount }) => omittedCount),
  };
  // Fields are picked by name, so the prompt text and the sources stay out of lists.
  return {
    schemaVersion,
    nodeId,
    businessId,
    status,
    createdAt,
    onDemandSupported,
    counts,
    error: error ?? null,
  };
}
