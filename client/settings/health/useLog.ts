import { ref, shallowRef } from 'vue';
import { api } from '../../shared/api/index.ts';
import { sseBus } from '../../shared/liveEvents.ts';
import { whileShown } from '../../shared/whileShown.ts';
import type { LogEntry } from './logEntries.ts';

const MAX_ENTRIES = 50;

/** The newest messages of all conversations, which come in live while the calling screen is shown. */
export function useLog() {
  const entries = shallowRef<LogEntry[]>([]);
  const hasFailed = ref(false);

  async function load(): Promise<void> {
    try {
      entries.value = (await api.getLogs(MAX_ENTRIES)).logs;
      hasFailed.value = false;
    } catch (error) {
      hasFailed.value = true;
      throw error;
    }
  }

  /** A notice is told by two events, once for the chat and once for the log. */
  function add(entry: LogEntry): void {
    if (entry.id && entries.value.some(({ id }) => id === entry.id)) return;
    entries.value = [entry, ...entries.value].slice(0, MAX_ENTRIES);
  }

  const loadQuietly = () => void load().catch(error => console.error('Failed to load logs:', error));
  whileShown(() => {
    loadQuietly();
    sseBus.onReconnected(loadQuietly);
    const release = sseBus.follow({ log: add, agent_message: add });
    return () => {
      sseBus.offReconnected(loadQuietly);
      release();
    };
  });
  return { entries, hasFailed, load };
}
