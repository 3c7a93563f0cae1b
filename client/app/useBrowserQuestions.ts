import { computed, watch } from 'vue';
import { useChatStore } from '../chat/store/index.ts';
import { loadLaterTexts, translate as t } from '../shared/i18n.ts';
import { useAgentBrowserStore } from '../shared/stores/agentBrowser.ts';
import { useNavigation } from '../shared/stores/navigation.ts';
import { useToast } from '../shared/toast.ts';

/**
 * What an agent or its page asks in a browser that isn't on the screen would end unseen after a minute: a notice leads
 * there. Answers the chat whose browser can be on the screen.
 */
export function useBrowserQuestions() {
  const { toast } = useToast();
  const browsers = useAgentBrowserStore();
  const navigation = useNavigation();
  const chat = useChatStore();
  const openChat = computed(() => (navigation.currentAppTab === 'chat' ? chat.activeSessionId : null));
  /** Chats with something to decide that the user doesn't see. */
  const waiting = computed(() => {
    const confirmations = [...browsers.confirmations.values()].map(({ chatSessionId }) => chatSessionId);
    const prompts = [...browsers.permissionPrompts.values()].map(({ chatId }) => chatId ?? '');
    return new Set([...confirmations, ...prompts].filter(chatId => chatId !== openChat.value));
  });
  const told = new Map<string, () => void>();

  async function open(chatId: string): Promise<void> {
    if (await navigation.openTab('chat')) chat.selectSession(chatId);
  }

  watch(waiting, async () => {
    await loadLaterTexts();
    for (const [chatId, takeBack] of told) {
      if (waiting.value.has(chatId)) continue;
      takeBack();
      told.delete(chatId);
    }
    for (const chatId of waiting.value) {
      if (told.has(chatId)) continue;
      const name = chat.sessions.find(({ id }) => id === chatId)?.name ?? '';
      const action = { label: t('chat.browser.showQuestion'), run: () => open(chatId) };
      told.set(chatId, toast.ask(t('chat.browser.questionElsewhere', { name }), action));
    }
  });

  return openChat;
}
