import type { HistoryItem, ToolStep } from '../../../server/shared/records/chat.ts';
import { type ChatMessage, textOf } from './records.ts';

const MAX_MESSAGES = 100;

/** What was said so far, for runtimes that don't remember it. */
export function historyForAgent(messages: ChatMessage[], since = ''): HistoryItem[] {
  return messages
    .filter(({ sender, kind }) => sender !== 'system' || kind === 'node_closeout')
    .filter(({ timestamp }) => timestamp > since)
    .slice(-MAX_MESSAGES)
    .map(toItem)
    .filter(item => item.content || item.steps || item.segments?.some(isReadNotification));
}

function toItem(message: ChatMessage): HistoryItem {
  const { sender, kind, segments, steps, thinking } = message;
  const content = message.text || textOf(segments);
  if (sender === 'user' || kind === 'node_closeout') return { role: 'user', content };
  return {
    role: 'assistant',
    content,
    ...(segments?.length && { segments }),
    ...(steps?.length && { steps: steps.map(toStep) }),
    ...(thinking && { thinking }),
  };
}

const toStep = ({ name, params, result }: ToolStep) => ({ name, params, result });
const isReadNotification = (segment: { type: string; pending?: boolean }) =>
  segment.type === 'notification' && !segment.pending;
