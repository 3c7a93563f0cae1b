import type { ConversationProtocol } from '../turn/types.ts';
import { estimateToolsTokens } from '../window/tokens.ts';
import { runContextReview } from './review/runReview.ts';
import { projectEvents, validateProjectedMessages } from './segment/activeView.ts';
import { maybeCompact } from './segment/compact.ts';
import { getCheckpoint, resume } from './store/index.ts';

const MAX_FAILED_SUMMARIES = 3;
/** How many steps pass after each failure. */
const RETRY_STEP_DELAYS = [2, 4, 8];

/** What keeps a plain chat inside the model's window, and the agent aware of its past. */
export const contextProtocol: ConversationProtocol = {
  ensureContextReady,
  isRunning: scope => getCheckpoint(scope).phase === 'RUNNING',
  projectEvents,
  validateProjectedMessages,
};

async function ensureContextReady(
  ...[ctx, sessionId, options, llmStream, step]: Parameters<ConversationProtocol['ensureContextReady']>
): ReturnType<ConversationProtocol['ensureContextReady']> {
  const { contextScope: scope, signal, toolMeta: meta } = options;
  if (!scope) return { ok: true };
  if (signal?.aborted) return { reason: 'cancelled' };
  const { phase } = getCheckpoint(scope);
  // The turn that was reviewed ended before it went on.
  if (phase === 'READY') resume(scope);
  else if (phase !== 'RUNNING') return runContextReview(ctx, sessionId, options, llmStream);

  const failures = options.contextRuntime!;
  const waits = failures.summaryFailures >= MAX_FAILED_SUMMARIES || step < failures.retryAt;
  if (waits && !options.needsSummary) return { ok: true };
  const working = step === 1 ? 'compacting_context' : 'compacting_intraturn';
  try {
    const { needsReview } = await maybeCompact({
      scope,
      events: ctx.sessions.events(sessionId),
      llm: options.llm,
      llmStream,
      contextLimit: options.contextLimit,
      historyBudget: options.historyBudget,
      toolTokens: estimateToolsTokens(ctx.tools.schemas()),
      isFull: options.needsSummary,
      signal,
      onStatus: isWorking =>
        ctx.raise('agent/status', { sessionId, status: isWorking ? working : 'compacting_done', meta }),
    });
    Object.assign(failures, { summaryFailures: 0, retryAt: 0 });
    if (!needsReview) return { ok: true };
    options.needsSummary = false;
  } catch (error) {
    if (signal?.aborted) return { reason: 'cancelled' };
    failures.retryAt = step + (RETRY_STEP_DELAYS[failures.summaryFailures] ?? 8);
    failures.summaryFailures++;
    console.warn(`[agentLoop] 新分段摘要失败（${(error as Error).message}），未推进完成边界`);
    return { ok: true };
  }
  return runContextReview(ctx, sessionId, options, llmStream);
}
