/** Steps are counted in windows; some turns may ask for another one when a window ends. */
export interface BudgetWindow {
  size: number;
  /** The last step of the current window. */
  end: number;
  warned: boolean;
}

/** The tool that the model calls to get another window; offered only in the exchange that asks for it. */
export const RENEWAL_TOOL_NAME = 'request_tool_budget';

const WARN_AT = 5;

export const openWindow = (size: number): BudgetWindow => ({ size, end: size, warned: false });

export const renewWindow = ({ size, end }: BudgetWindow): BudgetWindow => ({
  size,
  end: end + size,
  warned: false,
});

/** What the model is told near the end of a window, once in each; otherwise null. */
export function budgetWarning(window: BudgetWindow, step: number, renewable: boolean): string | null {
  const remaining = window.end - step + 1;
  if (window.warned || remaining > WARN_AT || step >= window.end) return null;
  const guidance = renewable
    ? `窗口耗尽时可调用 ${RENEWAL_TOOL_NAME} 申请下一个 ${window.size} 步窗口，无需自评；不要仅因接近上限而提前收尾。`
    : '若任务无法在此内完成，请停止发起新的工具调用，按 BUDGET 规则收尾：总结已完成、列出剩余步骤、请用户回复「继续」。';
  return `[Tool Call Budget Warning] 当前工具预算窗口剩余 ${remaining} 步。${guidance}`;
}
