import type { WireMessage } from '../llm/types.ts';

/** An assistant's message with the messages up to the next one, so that calls and results stay together. */
export type ExchangeGroup = WireMessage[];

/** What a running turn shows the model in the place of its oldest exchanges. */
export interface IntraOverlay {
  /** How many groups, counted from the start of the turn. */
  covered: number;
  summary: string;
}

/** Parts a request behind the last message of the user. */
export function splitCurrentTurn(messages: WireMessage[]): { head: WireMessage[]; groups: ExchangeGroup[] } {
  const headEnd = messages.findLastIndex(message => message.role === 'user') + 1;
  const groups: ExchangeGroup[] = [];
  for (const message of messages.slice(headEnd)) {
    const open = groups.at(-1);
    if (open && message.role !== 'assistant') open.push(message);
    else groups.push([message]);
  }
  return { head: messages.slice(0, headEnd), groups };
}

/** Puts the summary in the place of the exchanges it covers. Notices that came in between stay. */
export function applyIntraOverlay(messages: WireMessage[], overlay: IntraOverlay): WireMessage[] {
  const { head, groups } = splitCurrentTurn(messages);
  const covered = Math.min(overlay.covered, groups.length);
  if (covered === 0) return messages;
  const notices = groups
    .slice(0, covered)
    .flat()
    .filter(message => message.role === 'system');
  return [...head, summaryMessage({ ...overlay, covered }), ...notices, ...groups.slice(covered).flat()];
}

/** The exchanges as a summariser reads them. */
export function formatExchangeGroups(groups: ExchangeGroup[]): string {
  return groups
    .map((group, i) => [`--- 交换 ${i + 1} ---`, ...group.flatMap(formatMessage)].join('\n'))
    .join('\n');
}

export function formatCall(name: string, args: string): string {
  return `  [调用工具] ${name}(${args.slice(0, 120)})`;
}

export function formatResult(content: string): string {
  return `[工具结果] ${content.slice(0, 300)}`;
}

function formatMessage({ role, content, tool_calls }: WireMessage): string[] {
  const text = typeof content === 'string' ? content : '';
  if (role === 'tool') return [formatResult(text)];
  if (role !== 'assistant') return [];
  const calls = (tool_calls ?? []).map(call => formatCall(call.function.name, call.function.arguments));
  return text.trim() ? [`助手: ${text.slice(0, 800)}`, ...calls] : calls;
}

function summaryMessage({ covered, summary }: IntraOverlay): WireMessage {
  return {
    role: 'assistant',
    content: `[轮内压缩：本回合更早的 ${covered} 次工具交换已摘要]\n${summary}`,
    // Endpoints with a reasoning contract refuse an assistant's message without it.
    reasoning_content: '（此前的思考过程已随工具交换一并压缩进摘要）',
  };
}
