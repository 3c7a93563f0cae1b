import { isRecord } from '../../../shared/isRecord.ts';
import { bare, isSameAgent } from '../../../shared/rules/agentId.ts';
import { oneLine } from '../../../shared/rules/text/oneLine.ts';
import { listPlandecks } from '../../../storage/plandecks/index.ts';
import { apiCall } from '../apiCall.ts';
import { textOf } from '../definition.ts';

export type Item = Record<string, unknown>;

const KINDS = ['task', 'plandeck', 'review'];

/** Steps as models describe them, in one form. A job would fail at a step whose agent or card doesn't exist. */
export async function readSteps(planned: unknown[]): Promise<Item[]> {
  const steps = planned.map(step => withAgent(isRecord(step) ? step : {}));
  const idOf = await agentFinder();
  return steps.map(({ agentId, transitions, ...written }) => {
    const step = withKind(written);
    const id = idOf(agentId);
    if (step.plandeckId) expectCard(textOf(step.plandeckId));
    return { ...step, agentId: id, transitions: nameByPosition(transitions, steps) };
  });
}

/** Models name who does a step in three ways. */
function withAgent({ agent, agent_id = agent, agentId = agent_id, ...step }: Item): Item {
  return { ...step, ...(agentId !== undefined && { agentId }) };
}

/** Finds the ids of agents that are named by them or by their names; empty for nobody. */
export async function agentFinder(): Promise<(given: unknown) => string> {
  const agents = listIn(await apiCall('GET', '/api/agents'), 'agents');
  return given => {
    const reference = bare(given).trim();
    const known =
      agents.find(({ id }) => id === given) ??
      agents.find(({ id }) => isSameAgent(id, reference)) ??
      agents.find(({ name }) => textOf(name).toLowerCase() === reference.toLowerCase());
    if (reference && !known) {
      const ids = agents.map(({ id, name }) => `${bare(id)} (${oneLine(textOf(name), 80)})`);
      throw new Error(`there is no agent "${reference}". Agents: ${ids.join(', ')}`);
    }
    // Those of outside frameworks are known with the name of theirs alone.
    const id = textOf(known?.id);
    return /^crewai:/i.test(id) ? bare(id) : id;
  };
}

/** `get_job_steps` names what a step is and its card in two ways. Whoever names a card wants it to be done. */
function withKind({ step_type, plandeck_id, ...step }: Item): Item {
  const plandeckId = step.plandeckId ?? plandeck_id;
  const stepType = textOf(step.stepType ?? step_type) || (plandeckId ? 'plandeck' : 'task');
  // Those of earlier releases stay as they are.
  if (step.id) return { ...step, stepType, plandeckId };
  if (!KINDS.includes(stepType)) {
    throw new Error(`there is no stepType "${stepType}". Types: ${KINDS.join(', ')}`);
  }
  if (stepType === 'plandeck' && !plandeckId) {
    throw new Error(`the step "${textOf(step.title)}" has stepType plandeck, and needs a plandeckId`);
  }
  return { ...step, stepType, plandeckId };
}

export function expectCard(id: string): void {
  const cards = listPlandecks();
  if (cards.some(card => card.id === id)) return;
  const known = cards.map(card => `${card.id} (${card.name})`).join(', ') || 'none yet';
  throw new Error(`there is no Plandeck "${id}". Plandecks: ${known}`);
}

/**
 * Models also number the steps that they have read, or name their nodes. Taken for new ones, they would lose all that was
 * written in them.
 */
export function recogniseSteps(steps: Item[], stored: Item[]): Item[] {
  const isStored = ({ id }: Item) => stored.some(step => step.id === id);
  const left = new Set(stored.filter(({ id }) => !steps.some(step => step.id === id)));
  return steps.map(step => {
    if (!step.id || isStored(step)) return step;
    const meant =
      [...left].find(({ node_id }) => node_id === step.id) ??
      [...left].find(({ title }) => title === step.title);
    if (!meant) return step;
    left.delete(meant);
    return { ...step, id: meant.id };
  });
}

/** The backend doesn't know the steps of a plan by their titles. */
function nameByPosition(transitions: unknown, steps: Item[]): unknown {
  const ways = typeof transitions === 'string' ? parse(transitions) : transitions;
  if (!isRecord(ways)) return transitions;
  const positionOf = (target: unknown) => {
    const at = steps.findIndex(({ title }) => target && title === target);
    return at < 0 ? textOf(target) : String(at + 1);
  };
  return Object.fromEntries(Object.entries(ways).map(([verdict, target]) => [verdict, positionOf(target)]));
}

/** The steps of a mini app, as models describe them: each review knows where it leads. */
export const withWays = (steps: Item[]): Item[] =>
  steps.map(withAgent).map((step, at) => {
    const planned = nameByPosition(step.transitions, steps);
    const beside = waysBeside(at, steps);
    return { ...step, transitions: isRecord(planned) ? { ...beside, ...planned } : planned || beside };
  });

/** Where a review leads that names no steps. */
export function waysBeside(at: number, steps: Item[]): Item | undefined {
  if (steps[at]!.stepType !== 'review') return undefined;
  const ways = {
    ...(at + 1 < steps.length && { pass: String(at + 2) }),
    ...(at > 0 && { fail: String(at) }),
  };
  return steps.length > 1 ? ways : undefined;
}

/**
 * Where a review leads that the agent has left as it was: to the same steps, whose positions may have changed with the list.
 * Otherwise what the agent says.
 */
export function keepWays(stored: unknown, said: unknown, before: Item[], after: Item[]): unknown {
  const ways = parse(textOf(stored));
  if (!isRecord(ways) || (said && JSON.stringify(said) !== JSON.stringify(ways))) return said;
  const positionNow = (target: unknown) => {
    const step = /^\d+$/.test(textOf(target)) && before[Number(target) - 1];
    const at = step ? after.findIndex(({ id }) => id === step.id) : -1;
    return at < 0 ? target : String(at + 1);
  };
  return Object.fromEntries(Object.entries(ways).map(([verdict, target]) => [verdict, positionNow(target)]));
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return null;
  }
}

export function listIn(reply: Item, name: string): Item[] {
  const list = reply[name];
  return Array.isArray(list) ? list : [];
}
