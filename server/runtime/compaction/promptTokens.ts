import type { LlmUsage } from '../llm/types.ts';

/** The size of each agent's last prompt, as its provider counted it, without what no summary makes smaller. */
const promptTokens = new Map<string, number>();

/** `instructions` is what the system prompt and the tools take of it. */
export function notePromptTokens(
  agentId: string,
  usage: LlmUsage | null | undefined,
  instructions = 0,
): void {
  const tokens = usage?.prompt_tokens;
  if (typeof tokens === 'number' && tokens > 0) {
    promptTokens.set(agentId, Math.max(0, tokens - instructions));
    console.log(`[Compaction] The last prompt of ${agentId}: ${tokens} tokens`);
  } else console.warn(`[Compaction] The usage of ${agentId} lacks prompt_tokens:`, usage);
}

/** 0 when the agent has not answered since the start of the process. */
export function lastPromptTokens(agentId: string): number {
  return promptTokens.get(agentId) ?? 0;
}
