import type { MailMessage } from '../../../server/shared/records/mail.ts';
import { partQuoted } from '../../../server/shared/rules/quotedMail.ts';
import { api } from '../../shared/api/index.ts';
import type { ComposedDraft } from './draft.ts';

/** The mail that a draft answers or forwards, if it can still be found in its thread. */
export async function findAnswered(draft: ComposedDraft): Promise<MailMessage | undefined> {
  if (!draft.threadId || draft.mode === 'new') return undefined;
  const answer = await api.getMailThread(draft.threadId).catch(() => null);
  return answer?.thread.messages.find(({ messageId }) => messageId === draft.messageId);
}

/** Whether nobody can tell from a draft what it answers: agents write theirs without the quote below it. */
export const hidesAnswered = ({ createdBy, mode, text }: ComposedDraft): boolean =>
  createdBy === 'agent' && mode.startsWith('reply') && !partQuoted(text).quoted;
