import { nextTick, watch } from 'vue';

/**
 * What is disabled while something is saved loses the keyboard. This gives it back afterwards; where the control is gone
 * or has nothing to do any more, to the drawer or dialog that it stood in.
 */
export function useKeptFocus(isBusy: () => boolean): void {
  let control: HTMLElement | null = null;
  let surroundings: HTMLElement | null | undefined;
  watch(isBusy, async busy => {
    if (busy) {
      control = document.activeElement as HTMLElement | null;
      surroundings = control?.closest('[role="dialog"]');
      return;
    }
    await nextTick();
    if (document.activeElement !== document.body && document.activeElement !== control) return;
    const isUsable = control?.isConnected && !control.matches(':disabled');
    (isUsable ? control : surroundings)?.focus();
  });
}
