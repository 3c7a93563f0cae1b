import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import { bare, isSameAgent } from '../../../server/shared/rules/agentId.ts';

/** The agent that a step names by its id or its name; nothing when it names none, null when there is no such agent. */
export function findPlanAgent(agents: ChatAgent[], written: string): ChatAgent | null | undefined {
  const text = written.trim();
  if (!bare(text)) return undefined;
  return (
    agents.find(({ id }) => isSameAgent(id, text)) ??
    agents.find(({ name }) => name.toLowerCase() === text.toLowerCase()) ??
    null
  );
}
