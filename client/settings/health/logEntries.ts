import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { translate as t } from '../../shared/i18n.ts';
import { findAgent, formerNames } from '../../shared/names/agents.ts';

/** A stored message, whose sender is `from_agent`, or the data of a live event, where it is `from`. */
export interface LogEntry {
  id?: string;
  type?: string;
  from?: string | null;
  from_agent?: string | null;
  content?: unknown;
  timestamp?: string;
}

const ACTIONS: Record<string, string> = {
  workflow_start: 'workflowStart',
  workflow_step: 'workflowStep',
  workflow_complete: 'workflowCompleted',
  workflow_error: 'workflowError',
  chat: 'chat',
  message_sent: 'messageSent',
  task_assign: 'taskAssign',
  agent_reply: 'agentReply',
};

/** Nobody reads more in one line. */
const MAX_SUMMARY = 400;

/** The dot before an entry tells how serious it is. */
export function dotOf({ type = '' }: LogEntry): string {
  if (/error|fail/i.test(type)) return 'dot--bad';
  return /warn/i.test(type) ? 'dot--warn' : 'dot--info';
}

export function actionOf({ type = 'info' }: LogEntry): string {
  const action = Object.hasOwn(ACTIONS, type) && ACTIONS[type];
  return action ? t(`monitor.logAction.${action}`) : type;
}

export function senderOf({ from, from_agent }: LogEntry, agents: ChatAgent[]): string {
  const sender = from ?? from_agent ?? '';
  if (sender === 'system' || sender === 'dashboard') return t(`monitor.logs.${sender}`);
  // An agent that is gone leaves the id, with the name of its adapter before it.
  return findAgent(agents, sender)?.name ?? formerNames[bare(sender)] ?? sender.split(':')[1] ?? sender;
}

/** What an entry says, in a line. */
export function summaryOf({ content }: LogEntry): string {
  const { message, title } = (toValue(content) ?? {}) as { message?: unknown; title?: unknown };
  const said = message || title || content;
  return (typeof said === 'string' ? said : (JSON.stringify(said) ?? '')).slice(0, MAX_SUMMARY);
}

/** Content that is JSON as what it stands for, and any other text as itself. */
export function toValue(content: unknown): unknown {
  if (typeof content !== 'string') return content;
  try {
    return JSON.parse(content);
  } catch {
    return content;
  }
}
