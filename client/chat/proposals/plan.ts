import { bare } from '../../../server/shared/rules/agentId.ts';
import type { ChatSession } from '../store/records.ts';

/** What an agent proposes to do, step by step. */
export interface Plan {
  title: string;
  description: string;
  steps: PlanStep[];
}

export interface PlanStep {
  title: string;
  description: string;
  /** An id or a name, as the agent wrote it. */
  agent: string;
  /** Whether it judges what the steps before it have brought. */
  isReview: boolean;
}

/** Who works on a step that names nobody, where no agent is talked to. */
const GENERAL_AGENT = 'agent-101-gongzuo';
const BEGIN = '[PLAN]';
const END = '[/PLAN]';
/** As JSON has it. */
const TITLE = /"title"\s*:\s*("(?:[^"\\\p{Cc}]|\\["\\/bfnrt]|\\u[\da-f]{4})*")/iu;

export const planningAgentOf = ({ agentId }: Pick<ChatSession, 'agentId'>): string =>
  bare(agentId) || GENERAL_AGENT;

/** A reply around the plan in it; null without one. */
export function splitPlan(text: string): { before: string; plan: Plan; after: string } | null {
  const [begin, end] = [text.indexOf(BEGIN), text.indexOf(END)];
  if (begin < 0 || end < begin) return null;
  const plan = readPlan(text.slice(begin + BEGIN.length, end));
  return plan && { before: text.slice(0, begin), plan, after: text.slice(end + END.length) };
}

/** The words before a plan whose end isn't there, and its title. */
export function nameOpenPlan(text: string): string {
  const begin = text.indexOf(BEGIN);
  if (begin < 0) return text;
  const [, title = '""'] = TITLE.exec(text.slice(begin)) ?? [];
  return text.slice(0, begin) + JSON.parse(title);
}

/** What can be read of a growing reply: a plan is for the eye only once it is whole. */
export function withoutGrowingPlan(text: string): string {
  const begin = text.indexOf(BEGIN);
  return begin >= 0 && !text.includes(END) ? text.slice(0, begin) : text;
}

/** Models like to put it into a block of code, and to say something around it. */
function readPlan(block: string): Plan | null {
  const json = block.slice(block.indexOf('{'), block.lastIndexOf('}') + 1);
  try {
    const { title, description, steps } = JSON.parse(json);
    if (!title || !Array.isArray(steps)) return null;
    return { title: textOf(title), description: textOf(description), steps: steps.map(readStep) };
  } catch {
    return null;
  }
}

const readStep = (step: Record<string, unknown> | null): PlanStep => ({
  title: textOf(step?.title),
  description: textOf(step?.description),
  agent: textOf(step?.agent),
  isReview: textOf(step?.stepType).trim().toLowerCase() === 'review',
});

/** The step that is done again when a review rejects it, counted from 0; -1 before the first one. */
export const reworkOf = (steps: PlanStep[], review: number): number =>
  steps.findLastIndex(({ isReview }, at) => at < review && !isReview);

const textOf = (value: unknown): string => (value === undefined || value === null ? '' : String(value));
