import type { Job } from '../../../shared/records/jobs.ts';
import { cancel, onTaskEnd, send } from '../../turns/index.ts';
import { checkAgent } from '../permissions/index.ts';
import { fault } from './faults.ts';
import { readHistory } from './history.ts';

const MAX_ENDED = 200;

interface ChatWish {
  agentId?: unknown;
  message?: unknown;
  /** What was said before. */
  history?: unknown;
}

interface PageChat {
  appId: string;
  status: 'running' | 'complete' | 'error' | 'cancelled';
  /** The agent's last words, or why there are none. */
  response?: string;
}

/** By their task; of those that have ended, the newest. */
const chats = new Map<string, PageChat>();

/** Hands what the page of an app says to an agent; the answer comes as live events of the task. */
export async function startChat(app: Job, { agentId, message, history }: ChatWish): Promise<string> {
  if (!agentId || typeof message !== 'string' || !message.trim()) {
    throw fault('INVALID_ARGUMENT', 'chatIncomplete');
  }
  const { taskId } = await send(checkAgent(app, agentId), {
    type: 'chat',
    appId: app.id,
    content: message,
    history: readHistory(history),
    onAccepted: accepted => follow(accepted.taskId, app.id),
  });
  return taskId;
}

function follow(taskId: string, appId: string): void {
  chats.set(taskId, { appId, status: 'running' });
  const release = onTaskEnd(taskId, async ({ type, data }) => {
    release();
    const response = (type === 'error' && data.message) || data.response || '';
    // The newest stand at the end.
    if (chats.delete(taskId)) chats.set(taskId, { appId, status: type, response });
    forgetOldest();
    return 'drop reply';
  });
}

function forgetOldest(): void {
  const ended = [...chats].filter(([, { status }]) => status !== 'running');
  for (const [taskId] of ended.slice(0, -MAX_ENDED)) chats.delete(taskId);
}

/** For a page that may have missed the end of its chat. */
export function readChat(app: Job, taskId: string): Omit<PageChat, 'appId'> {
  const chat = chats.get(taskId);
  if (chat?.appId !== app.id) throw fault('NOT_FOUND', 'unknownChat');
  const { appId: _own, ...state } = chat;
  return state;
}

/** Nobody hears the answers to the pages of an app that is gone. */
export function endChatsOf(appId: string): void {
  for (const [taskId, chat] of chats) {
    if (chat.appId !== appId) continue;
    if (chat.status === 'running') cancel(taskId);
    chats.delete(taskId);
  }
}
