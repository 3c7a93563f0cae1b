/*
 * Keeps a tool result within its token room by storing the full text and returning a framed
 * excerpt. A result that fits, or can't be stored, comes back whole, so callers can't rely on the
 * limit.
 */
import { keepToolResult } from '../../storage/toolResults.ts';
import { spillPointer } from '../toolWire/index.ts';
import { charactersIn } from '../window/cut.ts';
import { estimateTokens } from '../window/tokens.ts';

const SPILL_HEAD_CHARS = 20_000;

/**
 * A result that the model can't be given at once goes to a file; the model gets its beginning and the path.
 * `room` is in tokens.
 */
export async function spillLargeToolResult(
  result: string,
  { toolName, sessionId, step, room }: { toolName: string; sessionId: string; step: number; room: number },
): Promise<string> {
  if (estimateTokens(result) <= room) return result;
  let path: string;
  try {
    path = await keepToolResult(`${sessionId.slice(0, 8)}-s${step}-${toolName}`, result);
  } catch (error) {
    console.warn('[agentLoop] A tool result could not be written to a file and stays in the request:', error);
    return result;
  }
  console.log(`[agentLoop] 工具结果过大落盘: ${result.length} 字 -> ${path}`);
  const frame = (head: string) => [
    spillPointer(result.length, path),
    head,
    `[...以上为头部 ${head.length} 字，完整内容见上述文件...]`,
  ];
  // The frame is measured with an empty head first, so that pointer and closing line are paid for
  // out of `room`.
  const head = startOf(result, room - estimateTokens(frame('').join('\n')));
  return frame(head).join('\n');
}

function startOf(text: string, tokens: number): string {
  let start = text.slice(0, Math.min(SPILL_HEAD_CHARS, charactersIn(tokens)));
  // Characters only approximate tokens, so the head shrinks by a fifth until it fits, as from
  // 20000 to 16000 to 12800; an empty head ends the loop.
  while (start && estimateTokens(start) > tokens) start = start.slice(0, Math.floor(start.length * 0.8));
  return start;
}
