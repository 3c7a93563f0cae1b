import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import { spillPointer } from '../toolWire/index.ts';
import { estimateTokens } from '../window/tokens.ts';

const SPILL_TOKEN_THRESHOLD = 32_000;
const SPILL_HEAD_CHARS = 20_000;

let lastStamp = 0;

/** A result that would crowd the model's window goes to a file; the model gets its beginning and the path. */
export async function spillLargeToolResult(
  result: string,
  toolName: string,
  sessionId: string,
  step: number,
): Promise<string> {
  if (estimateTokens(result) <= SPILL_TOKEN_THRESHOLD) return result;
  const folder = join(DATA_DIR, 'scratch', 'tool-results');
  // Two results of the same millisecond must not share a file.
  lastStamp = Math.max(Date.now(), lastStamp + 1);
  const name = `${lastStamp}-${sessionId.slice(0, 8)}-s${step}-${toolName}.log`;
  const path = join(folder, name.replace(/[/\\]/g, '_'));
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(path, result);
  } catch (error) {
    console.warn('[agentLoop] A tool result could not be written to a file and stays in the request:', error);
    return result;
  }
  console.log(`[agentLoop] 工具结果过大落盘: ${result.length} 字 -> ${path}`);
  return [
    spillPointer(result.length, path),
    result.slice(0, SPILL_HEAD_CHARS),
    `[...以上为头部 ${SPILL_HEAD_CHARS} 字，完整内容见上述文件...]`,
  ].join('\n');
}
