import { ref } from 'vue';

export type ClickHandler = (event: MouseEvent) => unknown;

/** Runs a click handler and knows while its promise is pending, so that a second click can't start it twice. */
export function usePending(handler: () => ClickHandler | undefined) {
  const pending = ref(false);
  async function run(event: MouseEvent): Promise<void> {
    if (pending.value) return;
    const work = handler()?.(event);
    if (!(work instanceof Promise)) return;
    pending.value = true;
    try {
      await work;
    } finally {
      pending.value = false;
    }
  }
  return { pending, run };
}
