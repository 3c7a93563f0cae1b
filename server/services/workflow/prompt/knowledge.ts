import { DEFAULT_CONTEXT_LIMIT, estimateTokens } from '../../../runtime/window/tokens.ts';
import type { ExecutionContext } from '../../../shared/records/jobs.ts';
import { resolveContextLimit } from '../../llm/index.ts';

/** The share of the agent's window that a prompt with knowledge may take. */
const PROMPT_SHARE = 0.6;

/** What the agents of a business node must know, as it was when the run began. */
interface Knowledge {
  promptBlock?: string;
  budget?: { contextLimit?: number };
}

export function knowledgePromptBlock(context: ExecutionContext | null): string {
  const { promptBlock } = (context?.knowledge ?? {}) as Knowledge;
  return promptBlock ? `\n---\n\n${promptBlock}\n` : '';
}

/** Knowledge is never cut to make a prompt fit: the run fails instead. */
export function assertKnowledgePromptFits(
  prompt: string,
  context: ExecutionContext | null,
  agentId: string,
): void {
  const { promptBlock, budget } = (context?.knowledge ?? {}) as Knowledge;
  if (!promptBlock) return;
  const limit = Math.min(budget?.contextLimit || Number.POSITIVE_INFINITY, windowOf(agentId));
  if (estimateTokens(prompt) <= Math.floor(limit * PROMPT_SHARE)) return;
  throw Object.assign(new Error('必带知识与当前步骤内容超出模型上下文，无法在不截断知识的情况下执行'), {
    code: 'MAP_KNOWLEDGE_BUDGET_EXCEEDED',
  });
}

function windowOf(agentId: string): number {
  try {
    return resolveContextLimit(agentId);
  } catch {
    return DEFAULT_CONTEXT_LIMIT;
  }
}
