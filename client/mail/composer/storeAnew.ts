import { api } from '../../shared/api/index.ts';
import { findAnswered } from './answered.ts';
import { type ComposedDraft, inputOf } from './draft.ts';

/** Keeps a draft that others have sent or deleted as a new one, in its thread if that can still be found. */
export async function storeAnew(written: ComposedDraft): ReturnType<typeof api.saveMailDraft> {
  const messageId = (await findAnswered(written))?.id;
  const input = { ...inputOf(written), id: undefined, messageId };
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
