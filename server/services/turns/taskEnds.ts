import type { AgentProgressEvent, TerminalType } from '../../shared/records/chat.ts';

/** How a task ended, as its turn reported it. */
export type TaskEnd = Extract<AgentProgressEvent, { type: TerminalType }>;

export function isTaskEnd(event: AgentProgressEvent): event is TaskEnd {
  return event.type === 'complete' || event.type === 'error' || event.type === 'cancelled';
}

/** Deals with the end of a task, and then says whether its reply belongs into the chat. */
export type EndHandler = (end: TaskEnd) => Promise<'store reply' | 'drop reply'>;

const handlers = new Map<string, EndHandler>();

/**
 * Lets the one who started a task deal with its end before the reply is stored. To be called as soon as the task is
 * accepted, before anything else is waited for; it holds until the returned function is called.
 */
export function onTaskEnd(taskId: string, handler: EndHandler): () => void {
  handlers.set(taskId, handler);
  return () => {
    if (handlers.get(taskId) === handler) handlers.delete(taskId);
  };
}

/** Whether the reply of an ended task is to be stored; known at once where nobody has to deal with the end. */
export function keepsReply(end: TaskEnd): true | Promise<boolean> {
  const handler = end.taskId && handlers.get(end.taskId);
  return handler ? askHandler(handler, end) : true;
}

async function askHandler(handler: EndHandler, end: TaskEnd): Promise<boolean> {
  try {
    return (await handler(end)) === 'store reply';
  } catch (error) {
    console.error(`[AgentProgress] The end of ${end.taskId} could not be dealt with:`, error);
    return true;
  }
}
