import type { Job, StepRow } from '../../shared/records/jobs.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { getPlandeck } from '../../storage/plandecks/index.ts';
import { activeAdapters } from '../adapters/activeAdapters.ts';
import type { AgentAdapter } from '../adapters/frameworks/index.ts';
import { resolveAgentId } from '../agents/index.ts';

/** Somebody who can be given work. */
export interface Worker {
  /** The bare id. */
  agentId: string;
  adapterName: string;
  /** Absent when there is no adapter of that name. */
  adapter?: AgentAdapter;
}

/** Reads `<adapter>:<agent>`, in which the agent may also be a name; without an adapter the first one counts. */
export function findWorker(reference: string): Worker {
  const colon = reference.indexOf(':');
  const [first = ''] = activeAdapters.keys();
  const adapterName = colon < 0 ? first : reference.slice(0, colon);
  const isNamed = (name: string) => name.toLowerCase() === adapterName.toLowerCase();
  const adapter = activeAdapters.get(adapterName) ?? [...activeAdapters].find(([name]) => isNamed(name))?.[1];
  const agent = reference.slice(colon + 1);
  // Outside frameworks have names of their own.
  const isOurs = !adapter || adapter.type === 'crewai';
  return { agentId: isOurs ? resolveAgentId(agent) : agent, adapterName, adapter };
}

/** The agent that a step is for: that of its card comes first, as a changed card counts at once. */
export function resolveStepAgent(
  step: Pick<StepRow, 'step_type' | 'plandeck_id' | 'agent'>,
  job: Pick<Job, 'agent'>,
): string | null {
  const isByCard = step.step_type === 'plandeck' || step.step_type === 'review';
  return (isByCard && step.plandeck_id && agentOfCard(step.plandeck_id)) || step.agent || job.agent || null;
}

/** What people call an agent; the reference itself when its adapter doesn't know it. */
export async function resolveAgentDisplayName(reference: string): Promise<string> {
  const { adapter } = findWorker(reference);
  // Our own have a file each: nobody needs to read those of the others.
  if (!adapter || adapter.type === 'crewai') return ownAgentName(reference);
  const agents = await adapter.listAgents().catch(() => []);
  const name = agents.find(({ id }) => bare(id) === bare(reference))?.name;
  return name ? String(name) : reference;
}

/** The same for one of our own, also before there are adapters. */
export const ownAgentName = (reference: string): string =>
  String(parseAgentMd(findWorker(reference).agentId)?.name || reference);

function agentOfCard(plandeckId: string): string | null {
  try {
    return getPlandeck(plandeckId)?.agent || null;
  } catch {
    return null;
  }
}
