import type { LlmUsage } from '../llm/types.ts';

/** The size of each agent's last prompt, as its provider counted it. */
const promptTokens = new Map<string, number>();

export function notePromptTokens(agentId: string, usage: LlmUsage | null | undefined): void {
  const tokens = usage?.prompt_tokens;
  if (typeof tokens === 'number' && tokens > 0) {
    promptTokens.set(agentId, tokens);
    console.log(`[Compaction] The last prompt of ${agentId}: ${tokens} tokens`);
  } else console.warn(`[Compaction] The usage of ${agentId} lacks prompt_tokens:`, usage);
}

/** 0 when the agent has not answered since the start of the process. */
export function lastPromptTokens(agentId: string): number {
  return promptTokens.get(agentId) ?? 0;
}
