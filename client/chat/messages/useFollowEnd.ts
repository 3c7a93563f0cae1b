import { useEventListener, useResizeObserver } from '@vueuse/core';
import { type Ref, ref } from 'vue';

const NEAR_PX = 120;

/**
 * Keeps a growing text at its end for as long as the reader stays there. Only the reader's own scrolling decides
 * that: upwards they read on by themselves, and back at the end they follow again.
 */
export function useFollowEnd(box: Ref<HTMLElement | null>, content: Ref<HTMLElement | null>) {
  const isFollowing = ref(true);
  let lastTop = 0;
  let lastHeight = 0;

  function toEnd(): void {
    isFollowing.value = true;
    if (!box.value) return;
    box.value.scrollTop = box.value.scrollHeight;
    lastTop = box.value.scrollTop;
  }

  useResizeObserver([box, content], () => {
    if (isFollowing.value) toEnd();
  });

  useEventListener(
    box,
    'scroll',
    () => {
      if (!box.value) return;
      const { scrollTop, scrollHeight, clientHeight } = box.value;
      const left = scrollHeight - scrollTop - clientHeight;
      // Where the text has become shorter, the browser scrolls up by itself.
      const isOwn = scrollHeight >= lastHeight;
      if (scrollTop > lastTop && left < NEAR_PX) isFollowing.value = true;
      else if (scrollTop < lastTop && left > 1 && isOwn) isFollowing.value = false;
      lastTop = scrollTop;
      lastHeight = scrollHeight;
    },
    { passive: true },
  );

  // These come before the scrolling that they cause, and new text must not pull the reader back in between.
  const leave = () => {
    if (box.value && box.value.scrollTop > 0) isFollowing.value = false;
  };
  useEventListener(box, 'wheel', ({ deltaY }) => deltaY < 0 && leave(), { passive: true });
  let touchedAt = 0;
  const remember = ({ touches }: TouchEvent) => {
    touchedAt = touches[0]?.clientY ?? 0;
  };
  useEventListener(box, 'touchstart', remember, { passive: true });
  useEventListener(
    box,
    'touchmove',
    event => {
      if ((event.touches[0]?.clientY ?? 0) > touchedAt) leave();
      remember(event);
    },
    { passive: true },
  );

  return { isFollowing, toEnd };
}
