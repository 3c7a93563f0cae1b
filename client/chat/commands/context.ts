/*
 * Resets or condenses what a direct conversation with an agent builds on, by adding a note to that
 * conversation. Clearing adds the note at once; compacting first asks the server for a summary,
 * which the note then carries. While that request runs, the session holds a placeholder message
 * and the controller that can abort it, and both are taken away however it ends.
 */
import { api } from '../../shared/api/index.ts';
import { getContextResetAt } from '../../shared/contextResets.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import { useChatStore } from '../store/index.ts';
import { type ChatSession, createMessage } from '../store/records.ts';
import type { Command } from './command.ts';

/** The agent forgets what was said so far; the user still sees it. */
export const clear: Command = {
  key: 'clear',
  texts: 'clear',
  isMeant: input => input === '/clear',
  run: ({ session }) => {
    if (session.type === 'p2p') void useChatStore().addNote(session, { type: 'context-cleared' });
    else useToast().toast.info(t('chat.slash.clearP2pOnly'));
  },
};

/** The agent goes on with a summary of what was said so far. */
export const compact: Command = {
  key: 'compact',
  texts: 'compact',
  isMeant: input => input === '/compact',
  run: async ({ session }) => {
    const { toast } = useToast();
    if (session.type !== 'p2p') {
      toast.info(t('chat.slash.compactP2pOnly'));
      return;
    }
    // `summarise` puts its own controller into `session.request`, so it must not start while the
    // agent is still at work.
    if (session.isTyping || session.taskId) {
      toast.info(t('chat.slash.compactAgentBusy'));
      return;
    }
    const request = new AbortController();
    try {
      const summary = await summarise(session, request);
      if (summary) void useChatStore().addNote(session, { type: 'context-compacted', summary });
      else toast.info(t('chat.sessions.noMessages'));
    } catch (error) {
      // Whoever cancelled knows it already, so an abort gets neither a log entry nor a toast.
      if (request.signal.aborted) return;
      console.error('[Chat] /compact failed:', error);
      const msg = (error as Error).message || t('chat.errors.unknown');
      toast.error(t('chat.slash.compactFailed', { msg }));
    }
  },
};

/** Meanwhile the agent's next words say what it is busy with, and let the user cancel it. */
async function summarise(session: ChatSession, request: AbortController): Promise<string | undefined> {
  const { agentId, name: sender } = session;
  const waiting = createMessage({
    sender,
    agentId,
    text: '',
    isStreaming: true,
    contextActivity: 'compacting',
  });
  session.messages = [...session.messages, waiting];
  session.request = request;
  try {
    return (await api.compact(agentId, getContextResetAt(session.id), request.signal)).summary;
  } finally {
    // Another request may have taken the place meanwhile, and its controller has to stay.
    if (session.request === request) session.request = null;
    session.messages = session.messages.filter(message => message !== waiting);
  }
}
