import { nextTick, watch } from 'vue';

/**
 * What is disabled while something is saved loses the keyboard. This gives it back afterwards; where the control is gone
 * or has nothing to do any more, to what it stood in: the entry of a list that can take it, else the drawer or dialog.
 */
export function useKeptFocus(isBusy: () => boolean): void {
  let places: (HTMLElement | null | undefined)[] = [];
  watch(isBusy, async busy => {
    if (busy) {
      const control = document.activeElement as HTMLElement | null;
      places = [control, control?.closest('li[tabindex]'), control?.closest('[role="dialog"]')];
      return;
    }
    await nextTick();
    if (document.activeElement !== document.body && document.activeElement !== places[0]) return;
    places.find(place => place?.isConnected && !place.matches(':disabled'))?.focus();
  });
}
