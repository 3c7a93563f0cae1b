import { ref, shallowRef } from 'vue';
import type { MailActionType, MailMessage, MailThread } from '../../../server/shared/records/mail.ts';
import { api, isMissing } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { neverOlder, newestOnly } from '../../shared/live/newest.ts';
import { isInTrash } from '../thread/trash.ts';

/** The thread that the user reads. */
export function createOpenThread() {
  const selectedThreadId = ref<string | null>(null);
  const thread = shallowRef<MailThread | null>(null);
  const isLoading = ref(false);
  const error = ref('');
  const begin = newestOnly();
  const ask = neverOlder();

  function close(): void {
    begin();
    selectedThreadId.value = null;
    thread.value = null;
    isLoading.value = false;
    error.value = '';
  }

  /** Answers whether the thread is there, and still the one that the user wants. */
  async function open(threadId: string): Promise<boolean> {
    const isNewest = begin();
    const isNews = ask();
    selectedThreadId.value = threadId;
    thread.value = null;
    isLoading.value = true;
    error.value = '';
    try {
      const answer = await api.getMailThread(threadId);
      if (isNewest() && isNews()) thread.value = answer.thread;
    } catch (failure) {
      if (isNewest()) error.value = (failure as Error).message;
    } finally {
      if (isNewest()) isLoading.value = false;
    }
    return isNewest() && thread.value !== null;
  }

  /** Takes over what has changed; a thread that is gone closes. */
  async function renew(): Promise<void> {
    const { value: threadId } = selectedThreadId;
    if (!threadId || isLoading.value) return;
    const isStillOpen = () => selectedThreadId.value === threadId && !isLoading.value;
    const isNews = ask();
    try {
      const answer = await api.getMailThread(threadId);
      if (!isStillOpen() || !isNews()) return;
      // What went wrong with an action stays to be read; why the thread was missing no longer matters.
      if (!thread.value) error.value = '';
      thread.value = answer.thread;
    } catch (failure) {
      if (!isStillOpen()) return;
      if (isMissing(failure)) close();
      else throw failure;
    }
  }

  /** Does something with every message of the thread; the server may do it later, but must not have refused. */
  async function act(
    type: MailActionType,
    options: { value?: boolean; folderId?: string; destinationFolderId?: string },
  ): Promise<void> {
    if (!thread.value) return;
    const { accountId, messages } = thread.value;
    const isAnywhere = !options.folderId;
    const chosen = type === 'delete' && isAnywhere ? notYetDeleted(messages) : messages;
    const messageIds = chosen.map(({ id }) => id);
    const { operation } = await api.mailAction(type, { accountId, messageIds, ...options });
    if (operation.status === 'failed') throw new Error(operation.last_error || 'Operation failed');
  }

  async function setRemoteContentAllowed(messageId: string, allowed: boolean): Promise<void> {
    const open = thread.value;
    if (!open?.messages.some(({ id }) => id === messageId)) throw new Error(t('mail.messageGone'));
    await api.setMailRemoteContent(open.accountId, messageId, allowed);
    if (thread.value?.id !== open.id) return;
    const messages = thread.value.messages.map(message =>
      message.id === messageId ? { ...message, remoteContentAllowed: allowed } : message,
    );
    thread.value = { ...thread.value, messages };
    // What is on its way may not know of it.
    ask()();
  }

  return { selectedThreadId, thread, isLoading, error, close, open, renew, act, setRemoteContentAllowed };
}

/** What lies in the trash would be destroyed, which nobody was asked about as long as other mails lie elsewhere. */
function notYetDeleted(messages: MailMessage[]): MailMessage[] {
  const others = messages.filter(message => !isInTrash({ messages: [message] }));
  return others.length > 0 ? others : messages;
}
