import type { TestBackend } from './backend.ts';
import type { ModelAnswer, ModelRequest } from './modelServer.ts';

/** What the request asks for: the newest words that were written for the model. */
export const askedIn = ({ body }: ModelRequest): string => String(body.messages.at(-1).content);

/** The marker with which the reply to a step has to end; null for requests that are about no step. */
export function markerIn(request: ModelRequest): string | null {
  const asked = askedIn(request);
  // What earlier steps have written holds markers, too.
  return asked.includes('请执行工作') ? (asked.match(/\[WORKFLOW job-[^\]]+\]/g)?.at(-1) ?? null) : null;
}

/** The position of the step that is asked for. */
export const stepIn = (request: ModelRequest): number =>
  Number(/ step-(\d+)/.exec(markerIn(request) ?? '')?.[1]);

/** Answers a step as an agent does who has finished it; summaries of earlier steps are answered too. */
export function finish(request: ModelRequest, lines = 'status: complete'): ModelAnswer {
  const marker = markerIn(request);
  return marker
    ? `Result ${stepIn(request)}\n${marker}\n${lines}\nmessage: Done`
    : 'Summary of the work so far';
}

/** Creates a job with these steps, as the board does; the steps without an agent are for the job's own. */
export async function addJob(
  backend: TestBackend,
  steps: { title: string; [member: string]: unknown }[],
  fields: object = {},
): Promise<{ id: string; stepIds: string[] }> {
  const body = { title: 'Report', agent: 'agent-001', ...fields };
  const { id } = await backend.json('/api/jobs', { body });
  const stepIds: string[] = [];
  for (const [stepOrder, step] of steps.entries()) {
    const nodeId = `step-${stepOrder + 1}`;
    const added = await backend.json(`/api/jobs/${id}/steps`, { body: { stepOrder, nodeId, ...step } });
    stepIds.push(added.id);
  }
  return { id, stepIds };
}
