import { useEventListener } from '@vueuse/core';
import { onBeforeUnmount } from 'vue';
import { notePlace, returnFocus } from '../shared/keyboard/returnFocus.ts';

/**
 * What is removed takes the keyboard with it: a row that is deleted, or a whole screen when something opens. Unless the
 * screen says where it goes on, it goes to what stands there now, also when that comes later. But whoever is in the middle
 * of a text that somebody else deletes types on for a moment, and those keys must not press what stands there now.
 */
export function keepFocus(): void {
  let focused: Element | null = null;
  let isWriting = false;
  const observer = new MutationObserver(() => {
    // The screen comes first.
    if (focused?.isConnected === false) setTimeout(findPlace);
  });

  function findPlace(): void {
    const isLost = focused?.isConnected === false && document.activeElement === document.body;
    if (!isLost) return;
    if (isWriting) focused = null;
    else returnFocus(focused);
  }

  useEventListener(
    document,
    'keydown',
    ({ key, ctrlKey, metaKey, target }) => {
      const isEnd =
        ['Escape', 'Tab'].includes(key) || (key === 'Enter' && target instanceof HTMLInputElement);
      isWriting = !isEnd && !ctrlKey && !metaKey && (target as Element).matches(':read-write');
    },
    { capture: true },
  );
  useEventListener(document, 'focusin', ({ target }) => {
    observer.disconnect();
    focused = target as Element;
    isWriting = false;
    // Who uses the mouse looks for nothing.
    if (!focused.matches(':focus-visible')) return;
    notePlace(focused);
    for (let part = focused.parentElement; part; part = part.parentElement) {
      observer.observe(part, { childList: true });
    }
  });
  onBeforeUnmount(() => observer.disconnect());
}
