import { broadcast } from '../../events/sse.ts';
import { addMessage, crewAddress } from '../../models/messageLog.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { findPushedWork } from '../workflow/index.ts';
import type { PushedMessage } from './frameworks/index.ts';

/**
 * Shows a message of an outside agent framework and keeps it in the chat history once it is finished. One that ends
 * the step of a job moves that job on; what else the agent says while it works is only shown.
 */
export function relayPushedMessage(message: PushedMessage): void {
  const agent = message.from ?? message.agent;
  const content = message.content ?? message.text ?? message.output ?? '';
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  const work = agent ? findPushedWork(agent, text) : null;
  const job = work && work !== 'unclear' ? work : null;
  broadcast('agent_message', job ? { ...message, workflowJobId: job.jobId, crewId: job.crewId } : message);

  const isFinal = message.state === undefined || message.state === 'final';
  if (!agent || text === '' || !isFinal || work === 'unclear') return;
  try {
    const to = job?.crewId ? crewAddress(job.crewId) : 'dashboard';
    addMessage({ type: message.type || 'chat', from: bare(agent), to, content: text, jobId: job?.jobId });
  } catch (error) {
    console.warn('[Adapter] A pushed message could not be stored:', (error as Error).message);
  }
  job?.take();
}
