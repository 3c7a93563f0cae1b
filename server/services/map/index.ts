/**
 * What the runs of jobs and triggers ask the business map. There is none yet: nothing hangs on a node, so there is
 * nothing to know for it and nobody who takes a result over.
 */

export { driveTable, startBatch, watchRetriedExecution } from './batches/index.ts';
export { onExecutionTerminal, retryCloseout } from './closeout/index.ts';
export * from './contracts/index.ts';
export * from './runs/index.ts';
export * from './structure/index.ts';
export * from './tables/index.ts';
export { isTeamId, namesTeamStructure, refuseTeamShell } from './team.ts';
export { syncExisting, unwireTable, wireUpstream } from './wiring/index.ts';

/** What all agents of a run must know for its node, frozen for the whole run; null when there is nothing. */
export async function assembleKnowledge(_run: {
  nodeId: string | null;
  jobId?: string;
  userInput: string | null;
  vars: Record<string, unknown> | null;
}): Promise<{ status: string; error?: string; promptBlock?: string } | null> {
  return null;
}
