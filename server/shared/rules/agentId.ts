import { canNameFile } from './files/fileName.ts';

/** The agent id without an adapter prefix: `crewai:agent-001` and `agent-001` are the same agent. */
export function bare(agentId: unknown): string {
  return String(agentId || '')
    .split(':')
    .at(-1)!;
}

/** Any other id names no agent. */
export const canNameAgent = canNameFile;

export function isSameAgent(one: unknown, other: unknown): boolean {
  return bare(one) !== '' && bare(one) === bare(other);
}

const BUILT_IN = ['agent-101-gongzuo', 'agent-102-zhixing', 'agent-103-tupu'];

/** Every workbench brings these along; any other id names somebody else on another computer. */
export const isBuiltInAgent = (agentId: unknown): boolean => BUILT_IN.includes(bare(agentId));
