/**
 * The fence of the piece of code in which a Markdown text ends, or null when it ends outside of code. A text that goes on
 * after another begins in the code in which that one has ended.
 */
export function fenceBehind(text: string, before: string | null = null): string | null {
  let open = before;
  for (const line of text.split('\n')) {
    const [, fence = '', behind = ''] = /^\s*(`{3,}|~{3,})(.*)/.exec(line) ?? [];
    if (!fence) continue;
    if (!open) open = behind.includes('`') ? null : fence;
    else if (fence.startsWith(open) && !behind.trim()) open = null;
  }
  return open;
}

/** Which of the lines of a Markdown text belong to a piece of code, its fences included. */
export function linesInCode(lines: string[]): boolean[] {
  let fence: string | null = null;
  return lines.map(line => {
    const before = fence;
    fence = fenceBehind(line, before);
    return before !== null || fence !== null;
  });
}
