import { estimateTokens } from '../../../runtime/window/tokens.ts';
import type { ExecutionContext, JobStep } from '../../../shared/records/jobs.ts';
import { readableReply } from '../../../shared/rules/messages/workflowReply.ts';
import { windowOf } from '../../llm/index.ts';
import type { Worker } from '../agents.ts';
import { objectionTo } from '../rework.ts';
import { roomForPrompt } from './knowledge.ts';

const BETWEEN = '\n\n---\n\n';
/** The share of an agent's window that the work before its step may take, */
const WINDOW_SHARE = 1 / 3;
/** and the share of that for a summary. */
const SUMMARY_SHARE = 0.1;

/** What the steps before this one have written, and last what this one has, when a review has rejected that. */
export function earlierWork(steps: JobStep[], position: number, context: ExecutionContext | null): string[] {
  const step = steps[position - 1]!;
  const earlier = steps
    .slice(0, position - 1)
    .map(({ title, output }, index) => describe(`第 ${index + 1} 步「${title}」的输出`, output));
  const own = describe(
    `你上次完成第 ${position} 步「${step.title}」时的输出`,
    objectionTo(step, context)?.output,
  );
  return [...earlier, own].filter(Boolean);
}

function describe(heading: string, output: string | null | undefined): string {
  const text = readableReply(output ?? '');
  return text && `## ${heading}\n\n${text}`;
}

/**
 * Writes a prompt with the work before its step: as it is, while it fits beside everything else. Of the oldest that
 * doesn't, the agent's own model makes a summary.
 */
export async function writeWithWork(
  write: (work: string) => string,
  pieces: string[],
  context: ExecutionContext | null,
  worker: Worker,
): Promise<string> {
  const all = pieces.join(BETWEEN);
  const whole = write(all);
  const [size, others] = [estimateTokens(all), estimateTokens(whole) - estimateTokens(all)];
  const { agentId } = worker;
  const room = Math.min(windowOf(agentId) * WINDOW_SHARE, roomForPrompt(context, agentId) - others);
  if (size <= Math.max(0, room)) return whole;

  let left = room * (1 - SUMMARY_SHARE);
  const summed = pieces.findLastIndex(piece => {
    left -= estimateTokens(BETWEEN + piece);
    return left < 0;
  });
  const summary = await sumUp(worker, pieces.slice(0, summed + 1).join(BETWEEN));
  return write([summary, ...pieces.slice(summed + 1)].join(BETWEEN));
}

/** Without a summary the agent reads everything. */
async function sumUp({ adapter, adapterName, agentId }: Worker, text: string): Promise<string> {
  if (!adapter?.compact) {
    console.log(`[Workflow] Adapter ${adapterName} does not support compact, using raw outputs`);
    return text;
  }
  console.log(`[Workflow] Compacting previous step outputs for ${agentId}`);
  try {
    return (await adapter.compact(agentId, text)).summary || text;
  } catch (error) {
    console.warn('[Workflow] Failed to compact step outputs:', (error as Error).message);
    return text;
  }
}
