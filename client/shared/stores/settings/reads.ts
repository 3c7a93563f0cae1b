import { ref } from 'vue';

/** The reads of the settings, which never fail: their lists are empty then, and `failed` names them. */
export function settingsReads() {
  /** The reads that failed when they were last tried: their list is empty because nobody knows what is in it. */
  const failed = ref(new Set<string>());

  /** Runs a call that must not fail: its error is logged and answered with null. */
  async function attempt<T>(action: string, call: () => Promise<T>): Promise<T | null> {
    try {
      const answer = await call();
      failed.value.delete(action);
      return answer;
    } catch (error) {
      console.error(`[SettingsStore] ${action} error:`, error);
      failed.value.add(action);
      return null;
    }
  }

  /** Answers whether it could be read. */
  const canRead = async (action: string, read: () => Promise<void>) =>
    (await attempt(action, () => read().then(() => true))) === true;

  return { failed, attempt, canRead };
}

export type SettingsReads = ReturnType<typeof settingsReads>;

/** A failed change is the caller's to tell; after a successful one the list is read anew. */
export async function change<T>(answer: Promise<T>, readAgain: () => Promise<unknown>): Promise<T> {
  const result = await answer;
  await readAgain();
  return result;
}
