import type { DraftAttachment } from '../../../server/shared/records/mail.ts';
import { api } from '../../shared/api/index.ts';
import { findAnswered } from './answered.ts';
import { type ComposedDraft, inputOf } from './draft.ts';

/**
 * Keeps what was written in a draft as a new one, in its thread if that can still be found. `before` is what the draft
 * carried when it was last saved.
 */
export async function storeAnew(
  written: ComposedDraft,
  before: DraftAttachment[],
): ReturnType<typeof api.saveMailDraft> {
  const messageId = (await findAnswered(written))?.id;
  const input = { ...inputOf(written), id: undefined, messageId };
  if (!input.messageId) input.mode = 'new';
  try {
    return await api.saveMailDraft(input);
  } catch (failure) {
    // Files that were uploaded for the draft have gone with it, if others have sent or deleted it.
    const gone = new Set(before.map(({ uploadId }) => uploadId).filter(Boolean));
    const attachments = input.attachments?.filter(({ uploadId }) => !gone.has(uploadId)) ?? [];
    if (attachments.length === input.attachments?.length) throw failure;
    return api.saveMailDraft({ ...input, attachments });
  }
}
