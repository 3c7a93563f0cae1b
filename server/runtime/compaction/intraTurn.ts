/*
 * Turns the older exchanges of a running turn into one text, either by asking the model or by
 * writing a plain record of their calls and results. Both ways share a loop that drops the oldest
 * exchanges until the text fits a token budget, and both put an earlier summary in front. Asking
 * the model throws when its answer is empty or cut; the record needs no model.
 */
import { keepEnds } from '../window/cut.ts';
import { DEFAULT_CONTEXT_LIMIT, estimateTokens } from '../window/tokens.ts';
import { type ExchangeGroup, formatExchangeGroups } from './exchanges.ts';
import { INTRA_SUMMARIZE_PROMPT } from './prompts.ts';
import { requestSummary, type SummaryCall, summaryInput, summaryInputCap } from './summaryCall.ts';

/** The model's own summary of the older exchanges of a running turn. */
export async function summarizeExchangeGroups({
  priorSummary,
  groups,
  contextLimit = DEFAULT_CONTEXT_LIMIT,
  ...call
}: SummaryCall & {
  priorSummary?: string;
  groups: ExchangeGroup[];
  contextLimit?: number;
}): Promise<string> {
  // The cap is half of the window, 64,000 tokens of 128,000. The earlier summary isn't counted
  // here, since `summaryInput` cuts it to a share of its own.
  const newest = newestThatFit(groups, summaryInputCap(contextLimit), formatExchangeGroups);
  if (newest.count < groups.length) {
    console.log(
      `[Compaction] Too much to summarise: ${groups.length - newest.count} older exchanges left out`,
    );
  }
  const input = summaryInput('待压缩的工具执行过程：', newest.text, priorSummary, contextLimit);
  const { text, failure, finishReason } = await requestSummary(INTRA_SUMMARIZE_PROMPT, input, call);
  if (failure) {
    const figures = `finishReason=${finishReason ?? 'unknown'}, contentChars=${text.length}`;
    // An answer cut before its first word is called empty here, yet its code stays
    // SUMMARY_LENGTH_LIMIT.
    const error = new Error(`${text ? 'truncated' : 'empty'} summary (${figures})`);
    throw Object.assign(error, { code: failure });
  }
  return text;
}

/** A record made without any model, for turns whose model can't summarise. */
export function fallbackExchangeSummary({
  priorSummary,
  groups,
  tokenBudget = 8192,
}: {
  priorSummary?: string;
  groups: ExchangeGroup[];
  tokenBudget?: number;
}): string {
  const budget = Math.max(256, Math.floor(tokenBudget));
  const prior = priorSummary ? `此前模型摘要：\n${priorSummary}\n\n` : '';
  const { text } = newestThatFit(groups, budget, kept => {
    const counts = `原始 ${groups.length} 个交换组中保留最近 ${kept.length} 组的结构化记录`;
    const header = `[确定性降级：模型摘要暂不可用；${counts}，完整过程仍在会话日志，可重新调用工具获取]`;
    return `${prior}${header}\n${formatExchangeGroups(kept)}`;
  });
  // The newest group stays even when it is too large by itself, and the earlier summary is never
  // dropped, so the finished text may still need a cut.
  return keepEnds(text, budget);
}

/** Drops the oldest groups until the text fits; the newest one always stays. */
function newestThatFit(
  groups: ExchangeGroup[],
  tokenBudget: number,
  format: (kept: ExchangeGroup[]) => string,
): { text: string; count: number } {
  let kept = groups;
  let text = format(kept);
  while (kept.length > 1 && estimateTokens(text) > tokenBudget) {
    kept = kept.slice(1);
    text = format(kept);
  }
  return { text, count: kept.length };
}
