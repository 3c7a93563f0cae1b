import { computed, ref } from 'vue';
import { openDialogs } from '../dialogs/openDialogs.ts';

export type ClickHandler = (event: MouseEvent) => unknown;

/** Runs a click handler and knows while its promise is pending, so that a second click can't start it twice. */
export function usePending(handler: () => ClickHandler | undefined) {
  const isRunning = ref(false);
  let dialogsBelow = 0;
  /** Not while the handler asks the user something: then it is they who are waited for. */
  const pending = computed(() => isRunning.value && openDialogs.length <= dialogsBelow);

  async function run(event: MouseEvent): Promise<void> {
    if (isRunning.value) return;
    dialogsBelow = openDialogs.length;
    const work = handler()?.(event);
    if (!(work instanceof Promise)) return;
    isRunning.value = true;
    try {
      await work;
    } finally {
      isRunning.value = false;
    }
  }
  return { pending, run };
}
