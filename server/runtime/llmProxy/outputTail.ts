import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { LITELLM_DEBUG } from '../../config.ts';

const KEPT_LINES = 80;
const TOLD_LINES = 20;
const TOLD_CHARACTERS = 2000;
const LAST_WORDS_MS = 100;

/** Reads what a gateway prints; answers a function that gives the last lines, for messages about its end. */
export function keepOutputTail(child: ChildProcess): () => Promise<string> {
  const { stdout, stderr } = child;
  const closed = new Promise(resolve => child.once('close', resolve));
  const lines: string[] = [];
  const keep = (line: string) => {
    if (!line.trim()) return;
    lines.push(line);
    if (lines.length > KEPT_LINES) lines.shift();
  };
  for (const [stream, show] of [
    [stdout, (line: string) => console.log(`[litellm] ${line}`)],
    [stderr, (line: string) => console.error(`[litellm-err] ${line}`)],
  ] as const) {
    if (!stream) continue;
    const reader = createInterface({ input: stream }).on('line', keep);
    if (LITELLM_DEBUG) reader.on('line', show);
  }
  return async () => {
    // The last words may arrive after the end of the process.
    await Promise.race([closed, sleep(LAST_WORDS_MS)]);
    return lines.slice(-TOLD_LINES).join('\n').slice(-TOLD_CHARACTERS) || '(无输出)';
  };
}
