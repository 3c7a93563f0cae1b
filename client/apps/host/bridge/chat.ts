import type { LiveProgress } from '../../../../server/shared/records/chat.ts';
import { sseBus } from '../../../shared/live/liveEvents.ts';
import { BridgeFault, DOCUMENT_CHANGED } from './fault.ts';
import type { Method } from './page.ts';

/** Hands something to an agent and answers what it says in the end; meanwhile the page hears all of it so far. */
export const chat: Method = async ({ api, gone }, { agentId, message, history }, sendChunk) => {
  let taskId: string | null | undefined;
  /** What agents have said so far, by task, until it is known here which one is meant. */
  const said = new Map<string, string>();
  const { promise, resolve, reject } = Promise.withResolvers<string>();

  function end(status: string, response = ''): void {
    if (status === 'error') reject(new BridgeFault('UPSTREAM_ERROR', response || 'agent error'));
    else if (status !== 'running') resolve(response);
  }

  function follow(event: LiveProgress): void {
    if (taskId === undefined && event.type === 'delta') said.set(event.taskId, event.data.text);
    if (event.taskId !== taskId) return;
    if (event.type === 'delta') sendChunk(event.data.text);
    else if (event.type === 'error') end('error', event.data.message || event.data.response);
    else if (event.type === 'complete' || event.type === 'cancelled') end(event.type, event.data.response);
  }

  /** The end may have come before the task was known here, or while the connection was lost. */
  async function catchUp(): Promise<void> {
    if (!taskId) return;
    try {
      const { status, response } = await api.chatState(taskId);
      end(status, response);
    } catch (error) {
      // After a restart nobody answers any more; while the backend is away, its return is waited for.
      if ((error as { status?: number }).status) reject(error);
    }
  }

  const stop = sseBus.follow({ agent_progress: follow }, { onReconnected: catchUp });
  const onGone = () => reject(new BridgeFault(DOCUMENT_CHANGED, 'document changed'));
  try {
    ({ taskId } = await api.chat({ agentId, message, history }));
    if (!taskId) return '';
    gone.addEventListener('abort', onGone);
    if (said.has(taskId)) sendChunk(said.get(taskId)!);
    void catchUp();
    return await promise;
  } finally {
    stop();
    gone.removeEventListener('abort', onGone);
  }
};
