import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import type { MailAccount } from '../../../server/shared/records/mail.ts';
import { api } from '../api/index.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { subscribeMailEvents } from '../live/mailEvents.ts';
import { sharedRead } from '../live/sharedRead.ts';

/** The user's mail accounts, as the sidebar, the mail screen and the settings show them. */
export const useMailStore = defineStore('mail', () => {
  const accounts = ref<MailAccount[]>([]);
  /** False until the backend has answered for the first time. */
  const isRead = ref(false);
  /** What the user should know, such as a file that was damaged. */
  const faults = ref<string[]>([]);
  /** Why they could not be read; empty when they could. */
  const failure = ref('');
  const hasAccounts = computed(() => accounts.value.length > 0);
  const unread = computed(() =>
    accounts.value.reduce((sum, { unreadCount }) => sum + (Number(unreadCount) || 0), 0),
  );

  const read = sharedRead(api.getMailAccounts, answer => {
    accounts.value = answer.accounts ?? [];
    faults.value = answer.faults ?? [];
    isRead.value = true;
    failure.value = '';
  });

  /** A failed read keeps the old list. */
  async function refreshUnread(): Promise<void> {
    await read().catch(error => {
      failure.value = (error as Error).message;
    });
  }

  const connection = liveConnection(() => subscribeMailEvents(refreshUnread));

  return { accounts, isRead, faults, failure, hasAccounts, unread, refreshUnread, ...connection };
});
