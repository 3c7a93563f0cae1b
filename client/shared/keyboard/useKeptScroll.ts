import { useEventListener } from '@vueuse/core';
import { onActivated, type Ref, watch } from 'vue';

/** Keeps the place in a scrolled element while another screen is shown; the browser forgets it. */
export function useKeptScroll(box: Readonly<Ref<HTMLElement | null>>): void {
  let top = 0;
  watch(box, () => {
    top = 0;
  });
  useEventListener(
    box,
    'scroll',
    () => {
      // The last event may come when the screen is gone already.
      if (box.value?.isConnected) top = box.value.scrollTop;
    },
    { passive: true },
  );
  onActivated(() => box.value?.scrollTo({ top }));
}
