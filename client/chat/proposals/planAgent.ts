import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { findAgent } from '../../shared/names/agents.ts';

/** The agent that a step names by its id or its name; nothing when it names none, null when there is no such agent. */
export function findPlanAgent(agents: ChatAgent[], written: string): ChatAgent | null | undefined {
  const text = written.trim();
  const id = bare(text);
  if (!id) return undefined;
  const isCalled = ({ name }: ChatAgent) => name.toLowerCase() === text.toLowerCase();
  return findAgent(agents, id) ?? agents.find(isCalled) ?? null;
}
