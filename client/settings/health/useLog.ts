import { ref, shallowRef } from 'vue';
import type { AgentActivity } from '../../../server/shared/records/chat.ts';
import { api } from '../../shared/api/index.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { sharedRead } from '../../shared/live/sharedRead.ts';
import { whileShown } from '../../shared/live/whileShown.ts';
import type { LogEntry } from './logEntries.ts';

const MAX_ENTRIES = 50;

/** The newest messages of all conversations, which come in live while the calling screen is shown. */
export function useLog() {
  const entries = shallowRef<LogEntry[]>([]);
  const hasFailed = ref(false);

  const read = sharedRead(
    () => api.getLogs(MAX_ENTRIES),
    ({ logs }) => {
      entries.value = logs;
      hasFailed.value = false;
    },
  );
  const load = () =>
    read().catch(error => {
      hasFailed.value = true;
      throw error;
    });

  /** A notice is told by two events, once for the chat and once for the log. */
  function add(entry: LogEntry): void {
    if (entry.id && entries.value.some(({ id }) => id === entry.id)) return;
    entries.value = [entry, ...entries.value].slice(0, MAX_ENTRIES);
  }

  const loadQuietly = () => void load().catch(error => console.error('Failed to load logs:', error));
  /** What agents answer is stored without an event of its own, before they are idle again. */
  const readAnswers = ({ status }: { status: AgentActivity }) => {
    if (status === 'idle') loadQuietly();
  };
  whileShown(() => {
    loadQuietly();
    return sseBus.follow(
      { log: add, agent_message: add, agent_status: readAnswers },
      { onReconnected: loadQuietly },
    );
  });
  return { entries, hasFailed, load };
}
