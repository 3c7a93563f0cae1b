import type { LlmUsage } from '../llm/types.ts';

/** The size of each agent's last prompt, as its provider counted it. */
const promptTokens = new Map<string, number>();

export function notePromptTokens(agentId: string, usage: LlmUsage | null | undefined): void {
  const tokens = usage?.prompt_tokens;
  if (typeof tokens === 'number' && tokens > 0) {
    promptTokens.set(agentId, tokens);
    console.log(`[Compaction] ${agentId} 上一回合提示: ${tokens} tokens`);
  } else console.warn(`[Compaction] ${agentId} 的用量缺少 prompt_tokens:`, usage);
}

/** After a summary the next prompt is smaller, whether or not its turn comes to an answer. */
export function forgetPromptTokens(agentId: string): void {
  promptTokens.delete(agentId);
}

/** 0 when the agent has not answered since the start of the process, or since its chat was summarised. */
export function lastPromptTokens(agentId: string): number {
  return promptTokens.get(agentId) ?? 0;
}
