import type { ToolStep, TurnSegment } from '../../../server/shared/records/chat.ts';

interface Reply {
  text: string;
  thinking?: string | null;
  steps?: ToolStep[] | null;
}

/** A timeline for a reply that was stored without one; the order of its parts is a guess. */
export function buildLegacySegments({ text, thinking, steps }: Reply): TurnSegment[] | undefined {
  const thoughts = [thinking?.trim() ?? ''];
  const answer = text.replace(/<think>([\s\S]*?)(?:<\/think>|$)/g, (_, thought: string) => {
    thoughts.push(thought.trim());
    return '';
  });
  const reasoning = thoughts.filter(Boolean).join('\n');
  const segments: TurnSegment[] = [
    ...(reasoning ? [{ type: 'reasoning' as const, text: reasoning, stale: false }] : []),
    ...(answer.trim() ? [{ type: 'text' as const, text: answer.trim(), stale: false }] : []),
    ...(steps ?? []).map(({ name, params, ms, ok, result }) => ({
      type: 'tool' as const,
      name,
      params: parseParams(params),
      ms: ms ?? null,
      ok,
      result,
      pending: false,
    })),
  ];
  return segments.length > 0 ? segments : undefined;
}

function parseParams(params: unknown): Record<string, unknown> | null {
  if (params && typeof params === 'object') return params as Record<string, unknown>;
  try {
    return JSON.parse(String(params));
  } catch {
    return null;
  }
}
