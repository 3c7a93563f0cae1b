import { useEventListener } from '@vueuse/core';
import { onBeforeUnmount } from 'vue';
import { notePlace, returnFocus, textAround } from '../shared/keyboard/returnFocus.ts';
import { areKeysStray, CLICKS, dropStrayKeys } from '../shared/keyboard/strayKeys.ts';

const isText = (element: Element | null): boolean => element?.matches(':read-write') ?? false;

/** A shortcut may lead to another screen, but not later. */
const SHORTCUT_MS = 500;

/**
 * What is removed takes the keyboard with it: a row that is deleted, or a whole screen when something opens. Unless the
 * screen says where it goes on, it goes to what stands there now, also when that comes later. But whoever is in the middle
 * of a text that somebody else deletes types on for a moment, and those keys must not reach what stands there now.
 */
export function keepFocus(): void {
  let focused: Element | null = null;
  /** In a field, and nothing that the user has done may have removed it. */
  let isWriting = false;
  /** In a field, but not a key yet. */
  let isFresh = false;
  /** That field is gone: whoever begins to write now doesn't know it. */
  let mayBegin = false;
  let later: ReturnType<typeof setTimeout> | undefined;
  const observer = new MutationObserver(() => {
    if (focused?.isConnected !== false) return;
    if (isWriting) leaveText();
    else if (isFresh) mayBegin = true;
    // The screen comes first.
    else setTimeout(findPlace);
  });

  function leaveText(): void {
    focused = null;
    isWriting = false;
    dropStrayKeys();
  }

  function findPlace(): void {
    const isLost = focused?.isConnected === false && document.activeElement === document.body;
    if (isLost && !areKeysStray()) returnFocus(focused);
  }

  function onKey({ key, ctrlKey, metaKey, target }: KeyboardEvent): void {
    clearTimeout(later);
    const isShortcut = ctrlKey || metaKey;
    if (mayBegin && key.length === 1 && !isShortcut) dropStrayKeys();
    mayBegin = false;
    isFresh = false;
    const isEnd = key === 'Escape' || (key === 'Enter' && (isShortcut || target instanceof HTMLInputElement));
    isWriting = isText(target as Element) && !isEnd && !isShortcut && !['Tab', 'Enter'].includes(key);
    // In a table Tab leads to the next cell, Enter ends a formula or a line, and most shortcuts only change the text.
    if (isEnd || isWriting) return;
    later = setTimeout(
      () => {
        isWriting = target === document.activeElement && isText(focused);
      },
      isShortcut ? SHORTCUT_MS : 0,
    );
  }
  useEventListener(document, 'keydown', onKey, { capture: true });
  useEventListener(
    document,
    CLICKS,
    ({ target }) => {
      const isInText = focused?.contains(target as Node) === true;
      isWriting &&= isInText;
      isFresh &&= isInText;
      mayBegin = false;
    },
    { capture: true },
  );
  useEventListener(document, 'focusin', ({ target }) => {
    observer.disconnect();
    clearTimeout(later);
    if (isWriting && focused?.isConnected === false && textAround(focused) !== target) dropStrayKeys();
    focused = target as Element;
    isWriting = false;
    isFresh = isText(focused);
    mayBegin = false;
    // Who uses the mouse looks for nothing.
    if (!focused.matches(':focus-visible')) return;
    notePlace(focused);
    for (let part = focused.parentElement; part; part = part.parentElement) {
      observer.observe(part, { childList: true });
    }
  });
  onBeforeUnmount(() => observer.disconnect());
}
