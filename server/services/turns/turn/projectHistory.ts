import type { NewSessionEvent } from '../../../runtime/session/types.ts';
import type { HistoryItem, ToolSegment, ToolStep, TurnSegment } from '../../../shared/records/chat.ts';

const TOOL_RESULT_CAP = 3000;
const MISSING_RESULT = '（历史工具结果未持久化）';
/** Providers refuse a request whose history holds arguments that aren't valid JSON. */
const CORRUPTED_ARGUMENTS = '{"_corrupted": true}';

/**
 * What the chat keeps of earlier messages, as the events of the turns that they came from. The ids of their
 * tool calls count from `position`, so that histories projected one after another can be joined.
 */
export function projectHistoryEvents(
  history: readonly (HistoryItem | null)[] | null = [],
  position = 0,
): NewSessionEvent[] {
  const events: NewSessionEvent[] = [];
  for (const item of Array.isArray(history) ? history : []) {
    if (item?.role === 'user') events.push({ type: 'user/message', content: item.content ?? '' });
    if (item?.role === 'assistant') events.push(...projectReply(item, position + events.length));
  }
  return events;
}

/** `position` counts the events before this reply and makes the ids of its calls unique. */
function projectReply(item: HistoryItem, position: number): NewSessionEvent[] {
  const steps = Array.isArray(item.steps) ? item.steps.filter(step => step?.name) : [];
  const timeline = usableTimeline(item.segments, steps);
  return timeline ? replayTimeline(item, timeline, position) : replaySteps(item, steps, position);
}

type Step = Partial<ToolStep>;
type Call = Partial<Pick<ToolSegment, 'name' | 'params' | 'result'>> & { step?: Step };
type TimelineEntry = Exclude<TurnSegment, ToolSegment> | { type: 'tool'; call: Call };

/** The segments that the model has really seen or said, or null when they can't stand for the whole turn. */
function usableTimeline(segments: unknown, steps: Step[]): TimelineEntry[] | null {
  if (!Array.isArray(segments)) return null;
  const usable = (segments as TurnSegment[]).filter(isUsable);
  const tools = usable.filter(segment => segment.type === 'tool');
  const complete =
    steps.length === 0 ||
    (tools.length === steps.length && tools.every((tool, index) => tool.name === steps[index]!.name));
  if (usable.length === 0 || !complete) return null;

  let tool = 0;
  return usable.map(segment =>
    segment.type === 'tool' ? { type: 'tool', call: { ...segment, step: steps[tool++] } } : segment,
  );
}

function isUsable(segment: TurnSegment | null): boolean {
  switch (segment?.type) {
    case 'text':
    case 'reasoning':
      return !segment.stale && Boolean(segment.text);
    case 'tool':
      return Boolean(segment.name) && !segment.pending;
    case 'notification':
      return Boolean(segment.id && segment.content) && !segment.pending;
    default:
      return false;
  }
}

/** The turn's messages and tool results in the order in which they happened. */
function replayTimeline(item: HistoryItem, timeline: TimelineEntry[], position: number): NewSessionEvent[] {
  const events: NewSessionEvent[] = [];
  const hasText = timeline.some(entry => entry.type === 'text');
  const hasReasoning = timeline.some(entry => entry.type === 'reasoning');
  let texts: string[] = [];
  let reasonings: string[] = [];
  let calls: Call[] = [];
  let isFirst = true;

  /** One message of all that was collected; `fallback` is its content when it has no text of its own. */
  const speak = (fallback: string | null) => {
    const reasoning = reasonings.join('\n\n') || (isFirst && !hasReasoning && item.thinking) || undefined;
    const content = texts.join('\n\n') || fallback;
    events.push(...messageWithCalls(content, reasoning, calls, position + events.length));
    isFirst = false;
    texts = [];
    reasonings = [];
    calls = [];
  };
  const speakWithCalls = () => {
    if (calls.length > 0) speak((isFirst && !hasText && item.content) || null);
  };

  for (const entry of timeline) {
    if (entry.type === 'tool') {
      calls.push(entry.call);
      continue;
    }
    speakWithCalls();
    if (entry.type === 'text') texts.push(entry.text);
    if (entry.type === 'reasoning') reasonings.push(entry.text);
    if (entry.type === 'notification') {
      if (texts.length > 0 || reasonings.length > 0) speak('');
      events.push({ type: 'system/message', content: entry.content });
    }
  }
  speakWithCalls();
  const isUnfinished = texts.length > 0 || reasonings.length > 0;
  if (isUnfinished || (!hasText && item.content)) speak(item.content || '');
  return events;
}

/** One message with all calls, for a reply whose order is unknown. */
function replaySteps(item: HistoryItem, steps: Step[], position: number): NewSessionEvent[] {
  const content = item.content || (steps.length > 0 ? null : '');
  const calls = steps.map(step => ({ name: step.name, step }));
  return messageWithCalls(content, item.thinking || undefined, calls, position);
}

function messageWithCalls(
  content: string | null,
  reasoning: string | undefined,
  calls: Call[],
  position: number,
): NewSessionEvent[] {
  const toolCalls = calls.map((call, index) => ({
    id: `hist-${position}-${index}`,
    name: call.name!,
    arguments: argumentsText(call.step?.params ?? call.params),
  }));
  return [
    {
      type: 'assistant/message',
      content,
      ...(toolCalls.length > 0 && { toolCalls }),
      ...(reasoning && { reasoning }),
    },
    ...calls.map((call, index) => ({
      type: 'tool/result' as const,
      toolCallId: toolCalls[index]!.id,
      name: call.name!,
      content: resultText(call.result ?? call.step?.result),
    })),
  ];
}

function argumentsText(params: unknown): string {
  const text = typeof params === 'string' ? params : JSON.stringify(params ?? {});
  return isJson(text || '{}') ? text || '{}' : CORRUPTED_ARGUMENTS;
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

export function resultText(result: unknown): string {
  if (result === null || result === undefined) return MISSING_RESULT;
  const text = typeof result === 'string' ? result : JSON.stringify(result);
  return text.length > TOOL_RESULT_CAP
    ? `${text.slice(0, TOOL_RESULT_CAP)}\n…（已截断，共 ${text.length} 字符）`
    : text;
}
