/*
 * Works out one status for each node in the map tree from its runs and mounts. The runs are loaded
 * once and grouped by node, then the checks in describe go from the most urgent to the least, and
 * the first that fits decides. Nodes without runs are included and end as scheduled or idle.
 */
import { getHook } from '../../../models/hooks.ts';
import { getStepsForJob } from '../../../models/jobSteps.ts';
import { listNodeRuns, type NodeRun } from '../../../models/nodeRuns.ts';
import { getWorkflowState } from '../../../models/workflowState.ts';
import type { NodeEntry, NodeOverview } from '../../../shared/records/map.ts';
import { readTree } from '../structure/index.ts';

/** What the card of each node shows, by node: what needs the user first, then what is going on. */
export function computeOverview(): Record<string, NodeOverview> {
  // Grouping keeps the order in which the runs were listed. The code below relies on it, as it
  // takes the first run of a node for the newest.
  const runs = Map.groupBy(listNodeRuns(), run => run.nodeId);
  const nodes = readTree().businesses.flatMap(({ pipelines }) =>
    pipelines.flatMap(pipeline => pipeline.nodes),
  );
  return Object.fromEntries(nodes.map(node => [node.id, describe(node, runs.get(node.id) ?? [])]));
}

function describe({ mounts }: NodeEntry, runs: NodeRun[]): NodeOverview {
  // Finds the first run with one of these closeout statuses that isn't still running.
  const withCloseout = (...statuses: (string | null)[]) =>
    runs.find(run => run.status !== 'running' && statuses.includes(run.closeout_status));
  // This looks at all runs of the node, so an old problem outranks a run that is going on now.
  const attention = runs.find(run => run.closeout_status === 'attention');
  if (attention) return of(attention, 'attention', '待处理异常');
  const running = runs.find(run => run.status === 'running');
  if (running) return { ...of(running, 'running', '进行中'), ...progressOf(running) };
  const awaiting = withCloseout('pending', 'awaiting');
  if (awaiting) return of(awaiting, 'awaiting', '待收尾');
  const [newest] = runs;
  // Only the first run counts here; an older closed one doesn't make the node closed.
  if (newest?.closeout_status === 'closed') return of(newest, 'closed', '已收尾');
  // A hook mount counts only if its hook can still be found.
  const schedule = mounts.find(mount => mount.item_type === 'hook' && getHook(mount.item_id));
  const status = schedule ? 'scheduled' : 'idle';
  return { status, when: schedule?.alias ?? '', returnToAgentId: null };
}

const of = ({ returnToAgentId }: NodeRun, status: NodeOverview['status'], when: string): NodeOverview => ({
  status,
  when,
  returnToAgentId,
});

function progressOf({ id, job_id: jobId }: NodeRun) {
  const state = getWorkflowState(jobId);
  // The state is kept by job, so it may belong to another run. It is used only if its execution id
  // is that of this run; otherwise step 1 is shown.
  const currentStep = (state?.execution_id === id && state.current_step) || 1;
  // Steps are counted from 1 but the list from 0: current step 3 takes its title from steps[2]. A
  // job without steps shows 1 of 1 and an empty title.
  const steps = getStepsForJob(jobId);
  return {
    currentStep,
    totalSteps: steps.length || 1,
    currentStepTitle: steps[currentStep - 1]?.title ?? '',
  };
}
