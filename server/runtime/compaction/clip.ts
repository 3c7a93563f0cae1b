import { estimateTokens } from '../window/tokens.ts';

const MARKER = '\n[...确定性降级摘要中段已省略，可重新调用工具获取...]\n';
const MIN_LENGTH = 128;

/** Cuts the middle out of a text that is larger than the budget: its start and its end tell the most. */
export function clipToBudget(text: string, tokenBudget: number): string {
  if (estimateTokens(text) <= tokenBudget) return text;
  let clipped = text;
  let length = Math.max(MIN_LENGTH, Math.floor((tokenBudget * 4) / 3));
  for (; length >= MIN_LENGTH; length = Math.floor(length * 0.8)) {
    clipped = text.slice(0, Math.ceil(length * 0.6)) + MARKER + text.slice(-Math.floor(length * 0.4));
    if (estimateTokens(clipped) <= tokenBudget) return clipped;
  }
  return clipped.slice(0, MIN_LENGTH);
}
