import { useEventListener, useIntervalFn } from '@vueuse/core';
import { type Ref, watchEffect } from 'vue';

/** Nobody hears who takes the keyboard while another window is in front, or from another frame. */
const LOOK_MS = 250;
/** Tells a frame that it has the keyboard again. Whoever prevents this has its page take it, into the field that had it. */
export const KEYBOARD_BACK = 'keyboard-back';
/** Nobody goes back into a page so soon after leaving it, */
const RETURN_MS = 50;
/** or after pressing a key elsewhere. */
const WRITING_MS = 200;

/** How the keyboard came into a frame. */
export interface Entry {
  frame: HTMLElement;
  /** Who had the keyboard. */
  from: Element | null;
  /** The user went on with the Tab key. */
  isTab: boolean;
  /** The page has only just been left. */
  isReturn: boolean;
  /** The user has only just pressed a key elsewhere. */
  isWriting: boolean;
}

/**
 * Asks each time that a frame or view in `area` takes the keyboard whether the user has gone there. Otherwise it is given
 * back to where it was. A page can't be kept from taking it, and what is typed in that moment is lost: whoever shows one
 * that tries it again and again has to put an end to that.
 */
export function guardKeyboard(
  area: Ref<Element | null>,
  isUsers: (entry: Entry) => boolean | Promise<boolean>,
  /** It is back, and there is time to tell the user. */
  onBack = () => {},
  lookMs = LOOK_MS,
): void {
  let from = document.activeElement;
  /** The frame that has the keyboard, as the user wants, or while that is found out. */
  let inside: Element | null = null;
  let leftAt = 0;
  let key: KeyboardEvent | null = null;

  async function look(): Promise<void> {
    const frame = document.activeElement as HTMLElement | null;
    if (!frame?.matches('iframe, webview')) inside = null;
    else if (!area.value?.contains(frame)) {
      inside = null;
      from = frame;
    } else if (frame !== inside) {
      inside = frame;
      const now = performance.now();
      const isMeant = await isUsers({
        frame,
        from,
        isTab: key?.key === 'Tab' && key.target === from && !key.defaultPrevented,
        isReturn: now - leftAt < RETURN_MS,
        isWriting: key !== null && now - key.timeStamp < WRITING_MS,
      });
      // While the browser tells who has the keyboard, it can't be given back.
      if (!isMeant) setTimeout(giveBack, 0, frame);
    }
  }

  function giveBack(frame: HTMLElement): void {
    leave();
    // The frame may be gone already.
    if (document.activeElement === frame || document.activeElement === document.body) {
      frame.blur();
      const isTaken = from?.dispatchEvent(new Event(KEYBOARD_BACK, { cancelable: true })) === false;
      if (!isTaken && from?.isConnected) (from as HTMLElement).focus({ preventScroll: true });
    }
    onBack();
  }

  function leave(): void {
    if (inside) leftAt = performance.now();
    inside = null;
  }

  useEventListener(window, 'blur', look);
  useIntervalFn(look, lookMs);
  const noteField = ({ target }: FocusEvent) => {
    leave();
    from = target as Element;
  };
  useEventListener(document, 'focusin', noteField, { capture: true });
  const noteKey = (event: KeyboardEvent) => {
    key = event;
  };
  useEventListener(window, 'keydown', noteKey, { capture: true });
  const noteClick = () => {
    key = null;
    // Who clicks beside all fields has left the one before.
    setTimeout(() => {
      if (document.activeElement === document.body) from = null;
    });
  };
  useEventListener(window, 'pointerdown', noteClick, { capture: true });
}

/** While an agent works in a page, the keyboard passes over it, and the page can't take it from what the user writes. */
export function useKeyboardGuard(view: Ref<HTMLElement | null>, isAgents: () => boolean): void {
  watchEffect(() => {
    if (isAgents()) view.value?.setAttribute('tabindex', '-1');
    else view.value?.removeAttribute('tabindex');
  });
  guardKeyboard(view, () => !isAgents());
}
