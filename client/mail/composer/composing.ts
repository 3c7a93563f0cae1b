import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import type { DraftMode, MailDraft, MailMessage } from '../../../server/shared/records/mail.ts';
import { api } from '../../shared/api/index.ts';
import { newestOnly } from '../../shared/live/newest.ts';
import { useMailStore } from '../../shared/stores/mail.ts';
import { mailStatus, showFailure } from '../status.ts';
import { useMailbox } from '../store/index.ts';
import { type ComposedDraft, composed, newDraft } from './draft.ts';
import { type UnsavedLetter, unsavedLetter } from './unsavedLetter.ts';

/** What the user writes, if they do. */
export const useComposing = defineStore('composing', () => {
  const mail = useMailStore();
  const mailbox = useMailbox();
  const draft = shallowRef<ComposedDraft | null>(null);
  /** What was typed in it before, and never saved. */
  const unsaved = shallowRef<UnsavedLetter>();
  /** The backend has made it only now, to be written. */
  const isFresh = ref(false);
  /** Each opening is a composer of its own. */
  const opening = ref(0);

  const begin = newestOnly();

  function open(wanted: ComposedDraft, letter?: UnsavedLetter): void {
    begin();
    draft.value = wanted;
    unsaved.value = letter;
    isFresh.value = false;
    mailStatus.value = null;
    opening.value++;
  }

  /** Goes on with what was written when the page was closed. */
  function resume(): void {
    const letter = unsavedLetter.find();
    unsavedLetter.drop();
    if (letter) open(letter.saved, letter);
  }

  /** From the account that the user looks at, unless that is disabled and another one isn't. */
  function compose(recipient?: string): void {
    const { activeAccount: active } = mailbox;
    const account = active?.enabled ? active : (mail.accounts.find(({ enabled }) => enabled) ?? active);
    const to = recipient ? [{ address: recipient }] : [];
    if (account) open({ ...newDraft(account.id), to });
  }

  /** The backend prepares recipients, subject and quotation. */
  async function answer(mode: DraftMode, message: MailMessage): Promise<void> {
    const { accountId, id: messageId } = message;
    mailStatus.value = null;
    const { selectedThreadId } = mailbox;
    const isNewest = begin();
    try {
      const prepared = await api.saveMailDraft({ accountId, mode, messageId });
      if (!isNewest() || mailbox.selectedThreadId !== selectedThreadId) return await forget(prepared.draft);
      open(composed(prepared.draft));
      isFresh.value = true;
    } catch (error) {
      showFailure(error);
    }
  }

  /** The user has gone on to something else before it was there. */
  async function forget({ id }: MailDraft): Promise<void> {
    await api.deleteMailDraft(id);
    await mailbox.loadDrafts();
  }

  function close(): void {
    draft.value = null;
    void mailbox.loadDrafts();
  }

  return { draft, unsaved, isFresh, opening, open, resume, compose, answer, close };
});
