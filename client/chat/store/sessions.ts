import { useDocumentVisibility } from '@vueuse/core';
import { computed, ref, shallowRef, watch } from 'vue';
import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import type { CrewRecord } from '../../../server/shared/records/runtime.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { translate as t } from '../../shared/i18n.ts';
import { copyText } from '../../shared/platform/copyText.ts';
import { useNavigation } from '../../shared/stores/navigation.ts';
import { useToast } from '../../shared/toast.ts';
import { readDraftFiles, readDraftText } from './drafts.ts';
import { keepNewest } from './newest.ts';
import { recallOpenChat } from './openChat.ts';
import {
  type ChatMessage,
  type ChatSession,
  createMessage,
  createSession,
  SYSTEM_SESSION_ID,
  wasToldBy,
} from './records.ts';
import { readTogether, recallRead, recallUnread, rememberRead, rememberUnread } from './unread.ts';

const AGENT_NOTICES = 'agent-notices';

export type Sessions = ReturnType<typeof useSessions>;

/** One conversation for each agent and each crew, beside the notices of the system. */
export function useSessions() {
  const navigation = useNavigation();
  const visibility = useDocumentVisibility();
  const activeSessionId = ref(recallOpenChat());
  /** What is open is being read. */
  const unreadIn = (id: string) => (id === activeSessionId.value ? 0 : recallUnread(id));
  const systemSession = createSession({
    id: SYSTEM_SESSION_ID,
    type: 'system',
    unreadCount: unreadIn(SYSTEM_SESSION_ID),
  });
  const list = shallowRef<ChatSession[]>([systemSession]);
  /** Unread notices that agents have meant for the user; those of the system itself count nowhere else. */
  const agentNotices = ref(unreadIn(SYSTEM_SESSION_ID) && recallUnread(AGENT_NOTICES));
  rememberUnread(() => [...list.value, { id: AGENT_NOTICES, unreadCount: agentNotices.value }]);

  const findSession = (id: string | null) => list.value.find(session => session.id === id);
  const activeSession = computed(() => findSession(activeSessionId.value));
  const totalUnread = computed(() =>
    list.value.reduce(
      (sum, { type, unreadCount }) => sum + (type === 'system' ? 0 : unreadCount),
      agentNotices.value,
    ),
  );

  function initSessions(agents: ChatAgent[]): void {
    if (agents.length === 0) return;
    replaceSessions(
      'p2p',
      agents.map(({ id, name, status }) => ({
        id: `p2p-${id}`,
        name,
        agentId: id,
        isTyping: status === 'busy',
      })),
    );
    leaveGone();
  }

  let areCrewsRead = false;

  function initCrewSessions(crews: CrewRecord[]): void {
    replaceSessions(
      'crew',
      crews.map(({ id, name, agentIds }) => ({
        id: `crew-${id}`,
        name,
        crewId: id,
        agentIds: agentIds ?? [],
      })),
    );
    areCrewsRead = true;
    leaveGone();
  }

  /** Agents and crews are read in either order: until then, the conversation of the last time may still come. */
  function leaveGone(): void {
    const first = list.value.find(({ type }) => type === 'p2p');
    const isCrewExpected = !areCrewsRead && activeSessionId.value?.startsWith('crew-');
    if (first && !activeSession.value && !isCrewExpected) activeSessionId.value = first.id;
  }

  /** Keeps the conversations that are still wanted, with all that was said in them. */
  function replaceSessions(type: ChatSession['type'], wanted: (Partial<ChatSession> & { id: string })[]) {
    const own = wanted.map(({ isTyping = false, ...fields }) => {
      // Later the page hears itself when a turn begins and ends.
      const { id } = fields;
      const asLeft = { files: readDraftFiles(id), unreadCount: unreadIn(id) };
      const session = findSession(id) ?? createSession({ id, type, isTyping, ...asLeft });
      return Object.assign(session, fields);
    });
    const gone = list.value.find(
      session => session.type === type && !own.includes(session) && isOpen(session),
    );
    if (gone) tellGone(gone);
    list.value = [...list.value.filter(session => session.type !== type), ...own];
  }

  /** What was written for it is for nobody else, but may be long. */
  function tellGone({ id, name }: ChatSession): void {
    const { toast } = useToast();
    const notice = t('chat.sessions.deleted', { name });
    const draft = readDraftText(id);
    const told = { done: t('chat.message.copied'), failed: t('chat.message.copyFailed') };
    const copy = { label: t('chat.sessions.copyDraft'), run: () => copyText(draft, told) };
    if (draft.trim()) toast.ask(notice, copy);
    else toast.info(notice);
  }

  /** Where a message to an agent or a crew belongs. */
  const sessionAt = (address: string) =>
    list.value.find(({ id, type, crewId }) => type === 'crew' && [id, crewId].includes(address)) ??
    sessionOfAgent(address);

  const sessionOfAgent = (agentId: string | null | undefined) =>
    list.value.find(session => session.type === 'p2p' && isSameAgent(session.agentId, agentId));

  const isOpen = ({ id }: ChatSession) => navigation.currentAppTab === 'chat' && id === activeSessionId.value;

  /** While the window is hidden, nobody reads what is open in it. */
  const isViewed = (session: ChatSession) => isOpen(session) && visibility.value !== 'hidden';

  function clearUnread(session: ChatSession): void {
    session.unreadCount = 0;
    if (session === systemSession) agentNotices.value = 0;
  }

  function markRead(session: ChatSession): void {
    clearUnread(session);
    rememberRead(session);
  }

  watch(visibility, () => {
    const { value: session } = activeSession;
    if (session && isViewed(session)) markRead(session);
  });
  readTogether({ all: () => list.value, isViewed, clearUnread });

  function append(session: ChatSession, fields: Parameters<typeof createMessage>[0]): ChatMessage {
    const message = createMessage(fields);
    session.messages = keepNewest(session, [...session.messages, message]);
    return message;
  }

  /** Something happened that the user should see, unless they hear of it where it was asked for. */
  function noteActivity(
    session: ChatSession,
    { isNews = true, isAgentNotice = false, toldAt = '' } = {},
  ): void {
    session.lastMessageTime = Date.now();
    if (toldAt) session.toldUntil = toldAt;
    if (isViewed(session)) {
      markRead(session);
      return;
    }
    // Another window may have heard of it earlier, and been left since.
    if (toldAt && wasToldBy(recallRead(session.id), toldAt)) return;
    if (isNews) session.unreadCount++;
    if (isAgentNotice) agentNotices.value++;
  }

  return {
    list,
    systemSession,
    activeSessionId,
    activeSession,
    totalUnread,
    findSession,
    sessionAt,
    sessionOfAgent,
    initSessions,
    initCrewSessions,
    append,
    noteActivity,
    markRead,
  };
}
