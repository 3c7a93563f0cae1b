import { estimateTokens } from '../window/tokens.ts';

const SHORTEST_TEXT = 100;

/** A copy in which no text is longer than `maxChars`. */
export function cutTexts<T extends object>(record: T, maxChars: number): T {
  return JSON.parse(JSON.stringify(record), (_, value) =>
    typeof value === 'string' && value.length > maxChars ? `${value.slice(0, maxChars)}…` : value,
  );
}

/** The record as JSON text; its longest texts are cut, if need be, until it fits the budget. */
export function fittingJson(record: object, tokenBudget: number): string {
  let json = JSON.stringify(record);
  for (let max = 20_000; max >= SHORTEST_TEXT && estimateTokens(json) > tokenBudget; max /= 2) {
    json = JSON.stringify(cutTexts(record, max));
  }
  return json;
}
