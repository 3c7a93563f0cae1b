import { estimateTokens } from './tokens.ts';

const MORE_MARKER = '\n\n[...内容过长，已截断...]';
export const MORE_MARKER_TOKENS = 15;
const GAP_MARKER = '\n[...确定性降级摘要中段已省略，可重新调用工具获取...]\n';

/** From the best place to stop reading to the worst. */
const BREAKS = ['\n\n', '\n', '。', '. ', '；', ';', '，', ','];
/** A text ends at a break only when that loses less than the rest of it. */
const BREAK_SNAP = 0.7;
const MIN_ENDS_LENGTH = 128;
const SHORTEST_TEXT = 100;

/** The first tokens of a text with a note that there was more; `atBreak` ends it where a reader would pause. */
export function keepStart(text: string, tokens: number, { atBreak = false } = {}): string {
  const kept = text.slice(0, Math.max(1, charactersIn(tokens)));
  return (atBreak ? upToBreak(kept) : kept) + MORE_MARKER;
}

/** Cuts the middle out of a text that is larger than the budget: its start and its end tell the most. */
export function keepEnds(text: string, tokenBudget: number): string {
  if (estimateTokens(text) <= tokenBudget) return text;
  let kept = text;
  let length = Math.max(MIN_ENDS_LENGTH, charactersIn(tokenBudget));
  for (; length >= MIN_ENDS_LENGTH; length = Math.floor(length * 0.8)) {
    kept = text.slice(0, Math.ceil(length * 0.6)) + GAP_MARKER + text.slice(-Math.floor(length * 0.4));
    if (estimateTokens(kept) <= tokenBudget) return kept;
  }
  return kept.slice(0, MIN_ENDS_LENGTH);
}

/** All of a text in pieces of at most so many tokens, which end where a reader would pause. */
export function inPieces(text: string, tokens: number): string[] {
  // A window of 64 tokens, which somebody meant in thousands, leaves no room: the pieces would never come to an end.
  const most = Math.max(tokens, SHORTEST_TEXT);
  const pieces: string[] = [];
  let rest = text;
  while (estimateTokens(rest) > most) {
    let length = charactersIn(most);
    while (estimateTokens(rest.slice(0, length)) > most) length = Math.floor(length * 0.8);
    // A character of two units stays whole.
    const piece = upToBreak(rest.slice(0, length)).replace(/[\uD800-\uDBFF]$/, '');
    pieces.push(piece);
    rest = rest.slice(piece.length);
  }
  return [...pieces, rest];
}

/** The last tokens of a text, with a sign that there was more. */
export function keepEnd(text: string, tokenBudget: number): string {
  let kept = text;
  for (let length = charactersIn(tokenBudget); estimateTokens(kept) > tokenBudget; length *= 0.8) {
    kept = `…${text.slice(-Math.ceil(length))}`;
  }
  return kept;
}

/** A copy of a record in which no text is longer than `maxChars`; `mark` tells how much is missing of one. */
export function cutTexts<T extends object>(record: T, maxChars: number, mark = (_: number) => '…'): T {
  return JSON.parse(JSON.stringify(record), (_, value) =>
    typeof value === 'string' && value.length > maxChars
      ? value.slice(0, maxChars) + mark(value.length - maxChars)
      : value,
  );
}

/** The record with its longest texts cut, if need be, until it fits the budget as JSON. */
export function fittingRecord<T extends object>(record: T, tokenBudget: number): T {
  let fitted = record;
  for (let max = 20_000; max >= SHORTEST_TEXT; max /= 2) {
    if (estimateTokens(JSON.stringify(fitted)) <= tokenBudget) break;
    fitted = cutTexts(record, max);
  }
  return fitted;
}

/** The first records that fit the budget together as JSON, but at least one. */
export function fitting<Item extends object>(items: Item[], tokenBudget: number): Item[] {
  let tokens = 0;
  const end = items.findIndex((item, i) => {
    tokens += estimateTokens(JSON.stringify(item));
    return tokens > tokenBudget && i > 0;
  });
  return end < 0 ? items : items.slice(0, end);
}

/** How many characters fit as long as none of them is Chinese. */
export function charactersIn(tokens: number): number {
  return Math.floor((tokens * 4) / 3);
}

function upToBreak(text: string): string {
  for (const pause of BREAKS) {
    const position = text.lastIndexOf(pause);
    if (position > text.length * BREAK_SNAP) return text.slice(0, position);
  }
  return text;
}
