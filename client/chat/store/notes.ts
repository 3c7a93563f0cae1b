/*
 * Turns a note about a conversation into messages, shows them and stores the note. `addNote`
 * appends what `describeNote` returns, then saves the note itself as JSON, not its wording. After
 * a reload `readNotes` parses that row and calls `describeNote` again, so a new type of note needs
 * its case there to show up either way.
 */
import type { ChatNote } from '../../../server/shared/records/chat.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { CHAT_NOTE } from '../../../server/shared/rules/messages/chatMessage.ts';
import { api } from '../../shared/api/index.ts';
import { resetContext } from '../../shared/contextResets.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { addressOfCrew, type ChatMessage, type ChatSession } from './records.ts';
import type { Sessions } from './sessions.ts';

type Fields = Pick<ChatMessage, 'sender' | 'text'> & Partial<ChatMessage>;

const NOTICE = { sender: 'system', kind: 'notice' } as const;

/** Notes what the page does in a conversation. */
export function useNotes({ append }: Sessions, nameOf: (id: string | null) => string) {
  return async function addNote(session: ChatSession, note: ChatNote): Promise<void> {
    const { id, type, agentId, crewId } = session;
    if (note.type === 'context-cleared') resetContext(id);
    for (const fields of describeNote(note, { agentId, name: nameOf(agentId) })) append(session, fields);
    session.lastMessageTime = Date.now();
    const to = type === 'crew' ? addressOfCrew(crewId) : bare(agentId);
    // The messages are on the page before this runs. A failed save is only logged, so they stay
    // visible but may be missing after a reload.
    await api
      .saveMessage({ from: 'system', to, content: JSON.stringify(note), type: CHAT_NOTE })
      .catch(error => console.error('[Chat] Failed to store a note:', error));
  };
}

/** A job as notices call it; the title of one that is gone may be unknown. */
export const describeJob = (id: string, title = ''): string =>
  `#${id}${title && t('chat.systemMsg.jobTitle', { title })}`;

/** The same when it happens and after a reload. */
export function describeNote(note: ChatNote, { agentId, name }: { agentId: string; name: string }): Fields[] {
  switch (note.type) {
    case 'context-cleared':
      return [{ ...NOTICE, text: t('chat.slash.contextCleared') }];
    case 'context-compacted':
      // The summary has the agent's name as sender and no `kind`, so `isReply` counts it as the
      // agent's words, unlike the notice before it.
      return [
        { ...NOTICE, text: t('chat.slash.contextCompacted') },
        { sender: name, agentId, text: t('chat.slash.contextSummary', { summary: note.summary }) },
      ];
    case 'job-started': {
      const { jobId, stepCount: count } = note;
      // A note without a title depends on the board each time it is read: once the job isn't
      // listed there, only `#` and eight characters of its id remain.
      const title = note.title ?? useBoardStore().jobs.find(({ id }) => id === jobId)?.title;
      const text = t('chat.systemMsg.jobCreated', { job: describeJob(jobId.slice(0, 8), title), count });
      return [{ ...NOTICE, text, action: 'view-job-history', jobId, offered: note.offered ?? title }];
    }
    case 'card-saved': {
      const { name, isNew, offered } = note;
      return [
        { ...NOTICE, text: t(`chat.systemMsg.card${isNew ? 'Created' : 'Changed'}`, { name }), offered },
      ];
    }
  }
}
