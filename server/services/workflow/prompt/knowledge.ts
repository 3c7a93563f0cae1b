import { t } from '../../../i18n/index.ts';
import { estimateTokens } from '../../../runtime/window/tokens.ts';
import type { ExecutionContext } from '../../../shared/records/jobs.ts';
import { windowOf } from '../../llm/index.ts';
import { findWorker } from '../agents.ts';

/** The share of the agent's window that a prompt with knowledge may take. */
const PROMPT_SHARE = 0.6;

/** How much the agents of a run can take in, and whether all of them can look things up. */
export function conditionsOf(references: string[]) {
  const workers = references.map(findWorker);
  return {
    contextLimit: Math.min(...workers.map(({ agentId }) => windowOf(agentId))),
    onDemandSupported: workers.every(({ adapterName }) => adapterName.toLowerCase() === 'crewai'),
  };
}

export function knowledgePromptBlock(context: ExecutionContext | null): string {
  const { promptBlock } = context?.knowledge ?? {};
  return promptBlock ? `\n---\n\n${promptBlock}\n` : '';
}

/** How many tokens a prompt may have: with knowledge that an agent must have, a share of its window. */
export function roomForPrompt(context: ExecutionContext | null, agentId: string): number {
  const { promptBlock, budget } = context?.knowledge ?? {};
  if (!promptBlock) return Number.POSITIVE_INFINITY;
  const limit = Math.min(budget?.contextLimit || Number.POSITIVE_INFINITY, windowOf(agentId));
  return Math.floor(limit * PROMPT_SHARE);
}

/** Knowledge is never cut to make a prompt fit: the run fails instead. */
export function assertKnowledgePromptFits(
  prompt: string,
  context: ExecutionContext | null,
  agentId: string,
): void {
  if (estimateTokens(prompt) <= roomForPrompt(context, agentId)) return;
  throw Object.assign(new Error(t('workflow.error.knowledgeTooLarge')), {
    code: 'MAP_KNOWLEDGE_BUDGET_EXCEEDED',
  });
}
