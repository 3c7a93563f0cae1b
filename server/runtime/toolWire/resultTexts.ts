/** What a cancelled tool call answers. */
export const CANCELLED_RESULT = '已取消';

/** The line that stands for a large result whose text was written to a file. */
export function spillPointer(characters: number, path: string): string {
  return `[工具结果过大已落盘：共 ${characters} 字，完整内容在 ${path}，用 read_file 的 offset/limit 分段读取]`;
}

/** What the pointer at the start of a result says, or null when it starts with none. */
export function readSpillPointer(result: string): { characters: number; path: string } | null {
  const match = /^\[工具结果过大已落盘：共 (\d+) 字，完整内容在 (.+?)，用 read_file /.exec(result);
  return match && { characters: Number(match[1]), path: match[2]! };
}
