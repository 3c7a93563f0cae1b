import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import { LITELLM_DEBUG } from '../../config.ts';

const KEPT_LINES = 80;
const TOLD_LINES = 20;
const TOLD_CHARACTERS = 2000;

/** Reads what a gateway prints; answers a function that gives the last lines, for messages about its end. */
export function keepOutputTail({ stdout, stderr }: ChildProcess): () => string {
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
  return () => lines.slice(-TOLD_LINES).join('\n').slice(-TOLD_CHARACTERS) || '(无输出)';
}
