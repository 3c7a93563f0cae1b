/*
 * Offers an agent one tool that searches its own past conversations and numbers the hits in the
 * order in which `recall` returns them.
 */
import { type BuiltinTool, NUMBER, parameters, TEXT, type ToolFamily, textOf } from '../definition.ts';

export const memoryTools: ToolFamily = ({ agentId, agent, memory }): Record<string, BuiltinTool> => {
  // Only an explicit false switches the memory off; an agent without the setting keeps the tool.
  if (!agent || agent.memory === false) return {};
  return {
    search_memory: {
      description:
        'Search your semantic memory for relevant past conversations. Use this when you need to recall something from previous chats.',
      parameters: parameters(
        { query: { ...TEXT, description: '搜索关键词或问题' } },
        { limit: { ...NUMBER, description: '返回条数，默认 5' } },
      ),
      async execute({ query, limit }) {
        // A missing, zero or unreadable limit becomes undefined, which leaves the number to
        // `recall`.
        const hits = await memory.recall(agentId, textOf(query), { limit: Number(limit) || undefined });
        if (hits.length === 0) return 'No relevant memories found.';
        return hits.map((hit, index) => `${index + 1}. ${hit}`).join('\n');
      },
    },
  };
};
