/*
 * Builds one notice about a job, stores it as a chat message and then broadcasts it under two
 * event names. When storing fails, the error ends in the console and not at the caller, and the
 * notice isn't broadcast either, since storing comes first.
 */
import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { addMessage } from '../../models/messageLog.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { crewOfRun } from './crewOfRun.ts';

type NoticeType =
  | 'workflow_start'
  | 'message_sent'
  | 'agent_reply'
  | 'workflow_step'
  | 'workflow_retry'
  | 'workflow_error'
  | 'workflow_complete';

interface NoticeContent {
  title: string;
  message: string;
  [member: string]: unknown;
}

/** Tells the user in the chat what became of a job. The run goes on whether or not that succeeds. */
export function sendSystemMessageToChat(
  jobId: string,
  type: NoticeType,
  content: NoticeContent,
  agent: string | null,
): void {
  const from = 'system';
  const to = bare(agent) || 'dashboard';
  const timestamp = new Date().toISOString();
  const crewId = crewOfRun(jobId);
  const notice = { id: randomUUID(), type, from, to, timestamp, jobId, ...(crewId && { crewId }) };
  try {
    // The log keeps the content as JSON text, while the broadcasts carry the object itself.
    addMessage({ ...notice, content: JSON.stringify(content) });
    broadcast('agent_message', { ...notice, content });
    broadcast('log', { ...notice, content });
  } catch (error) {
    console.error('[Workflow] A notice could not be stored:', (error as Error).message);
  }
}
