/**
 * What the runs of jobs and triggers ask the business map. There is none yet: nothing hangs on a node, so there is
 * nothing to know for it and nobody who takes a result over.
 */

export { computeOverview, findFile, findOutput, listOutputs, listRuns, readRun } from './runs/index.ts';
export * from './structure/index.ts';
export * from './tables/index.ts';
export { isTeamId, namesTeamStructure, refuseTeamShell } from './team.ts';

type Check = { success: true } | { success: false; error: string };

/** The node that a job runs for when its start names none. */
export function onlyNodeOf(_jobId: string): string | null {
  return null;
}

/** Whether a job may be started for a node. */
export function validateMapLaunch(_jobId: string, nodeId: string | null): Check {
  return nodeId
    ? { success: false, error: 'workflow or app must be mounted on this node' }
    : { success: true };
}

/** Whether an agent may take over what is done for a node. */
export function validateReturnWorker(nodeId: string | null, returnToAgentId: string | null): Check {
  if (!returnToAgentId) return { success: true };
  const error = nodeId
    ? 'return Worker must be a resident agent of this node'
    : 'nodeId is required when returnToAgentId is set';
  return { success: false, error };
}

/** What all agents of a run must know for its node, frozen for the whole run; null when there is nothing. */
export async function assembleKnowledge(_run: {
  nodeId: string | null;
  jobId?: string;
  userInput: string | null;
  vars: Record<string, unknown> | null;
}): Promise<{ status: string; error?: string; promptBlock?: string } | null> {
  return null;
}

/** Where a step runs and what it finds there, as its agent reads it. */
export async function describeNode(_nodeIds: (string | null | undefined)[]): Promise<string> {
  return '';
}

/** Hands the result of an ended run back to the agent who answers for its node. */
export async function onExecutionTerminal(_executionId: string): Promise<void> {}

/** Lets the table row that a run works for wait for the run that goes on in its place. */
export function watchRetriedExecution(_executionId: string): void {}
