import { estimateTokens } from '../../window/tokens.ts';
import type { StoredEvent } from '../store/index.ts';

const HEADING =
  '[确定性摘要] 模型未能生成摘要。以下是用户和助手各条消息的开头；原文可用 read_conversation 按事件 ID 读取。';
const LONGEST = 400;
const SHORTEST = 25;

/**
 * What stands for a part of the conversation that its model can't sum up: how each message begins. Where there is little
 * room, only those of the user count.
 */
export function outline(range: StoredEvent[], tokenBudget: number): string {
  const ofUser = range.filter(event => event.type === 'user/message');
  for (const events of [range, ofUser]) {
    for (let length = LONGEST; length >= SHORTEST; length /= 2) {
      const text = [HEADING, ...events.flatMap(event => describe(event, length))].join('\n');
      if (estimateTokens(text) <= tokenBudget) return text;
    }
  }
  return [HEADING, ...ofUser.flatMap(event => describe(event, SHORTEST))].join('\n');
}

function describe(event: StoredEvent, length: number): string[] {
  const isSaid = event.type === 'user/message' || event.type === 'assistant/message';
  if (!isSaid || !event.content) return [];
  const start = event.content.slice(0, length) + (event.content.length > length ? '…' : '');
  return [`[${event.eventId}] ${event.type === 'user/message' ? '用户' : '助手'}：${start}`];
}
