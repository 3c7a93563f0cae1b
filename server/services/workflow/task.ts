import { addMessage } from '../../models/messageLog.ts';
import { updateTaskStatus } from '../../models/task.ts';
import type { Task } from '../../shared/records/jobs.ts';
import { findWorker } from './agents.ts';

/** Hands a task to its agent, who works on it like on any message; nobody follows what becomes of it. */
export async function startTask({ id: taskId, title, description, agent }: Task): Promise<void> {
  const content = { title, description };
  addMessage({
    type: 'task_assign',
    taskId,
    from: 'dashboard',
    to: agent,
    content: JSON.stringify(content),
  });
  updateTaskStatus(taskId, 'in-progress');
  const { adapter, agentId } = findWorker(agent);
  try {
    await adapter?.send(agentId, { type: 'task_assign', taskId, content });
  } catch (error) {
    console.error('[Workflow] A task could not be handed over:', (error as Error).message);
  }
}
