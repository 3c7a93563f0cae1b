import { computed, type MaybeRefOrGetter, ref, toValue } from 'vue';
import { readStored, writeEntry } from '../../shared/platform/storage.ts';

const KEY = 'vantrel.chatSendModes';
export type SendMode = 'preempt' | 'wait';

/** Whether a new message interrupts what the agent is doing, chosen for each conversation. */
export function useSendMode(sessionId: MaybeRefOrGetter<string>) {
  const modes = ref(readStored<SendMode>(KEY));
  return computed<SendMode>({
    get: () => (modes.value[toValue(sessionId)] === 'wait' ? 'wait' : 'preempt'),
    set(mode) {
      modes.value[toValue(sessionId)] = mode;
      writeEntry(KEY, toValue(sessionId), mode);
    },
  });
}
