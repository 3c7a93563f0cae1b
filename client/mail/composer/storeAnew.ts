import { api } from '../../shared/api/index.ts';
import { answeredMessage, type ComposedDraft, inputOf } from './draft.ts';

/** Keeps a draft that others have sent or deleted as a new one, in its thread if that can still be found. */
export async function storeAnew(written: ComposedDraft): ReturnType<typeof api.saveMailDraft> {
  const input = { ...inputOf(written), id: undefined, messageId: await findAnswered(written) };
  if (!input.messageId) input.mode = 'new';
  try {
    return await api.saveMailDraft(input);
  } catch (failure) {
    // Files that were uploaded for the draft have gone with it.
    const attachments = input.attachments?.filter(({ attachmentId }) => attachmentId) ?? [];
    if (attachments.length === input.attachments?.length) throw failure;
    return api.saveMailDraft({ ...input, attachments });
  }
}

async function findAnswered(draft: ComposedDraft): Promise<string | undefined> {
  if (!draft.threadId || draft.mode === 'new') return undefined;
  const answer = await api.getMailThread(draft.threadId).catch(() => null);
  return answer ? answeredMessage(draft, answer.thread.messages) : undefined;
}
