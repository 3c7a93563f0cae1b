import { getJob } from '../../models/job.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { parseWorkflowReply } from '../../shared/rules/messages/workflowReply.ts';
import { allAssignments } from './assignments.ts';
import { handleAgentReply } from './engine.ts';

/** The work of an agent in an outside framework, which says in words alone what a message is about. */
export interface PushedWork {
  jobId: string;
  crewId: string | null;
  /** Moves the run on, if the message is about this very run. */
  take: () => void;
}

/** Null when the agent works on no job, `unclear` when it does and its message doesn't say on which. */
export function findPushedWork(agent: string, text: string): PushedWork | 'unclear' | null {
  const assignments = allAssignments().filter(({ agentId }) => agentId === bare(agent));
  if (assignments.length === 0) return null;
  const reply = parseWorkflowReply(text);
  const assignment = assignments.find(({ jobId }) => jobId === reply.jobId);
  if (!assignment) return 'unclear';
  const { jobId, executionId } = assignment;
  const take = () => {
    if (reply.executionId === executionId) void handleAgentReply(assignment, text);
  };
  return { jobId, crewId: getJob(jobId)?.crewId ?? null, take };
}
