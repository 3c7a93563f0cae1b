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

/** The time for which something has the keyboard. */
export interface Stay {
  since: number;
  /** The last click or key outside the frames. */
  usedAt: number;
  /** Where the mouse has gone meanwhile; a tap takes it along. */
  mouse: EventTarget | null;
  movedAt: number;
  /** All frames over which it has been. */
  passed: Set<EventTarget>;
}

/** How the keyboard came into a frame. */
export interface Entry {
  frame: HTMLElement;
  /** Who had the keyboard. */
  from: Element | null;
  stay: Stay;
  /** When a frame here last had the keyboard. */
  leftAt: number;
  /** The user went on with the Tab key. */
  isTab: boolean;
  /** The page has only just been left. */
  isReturn: boolean;
  /** The user has only just pressed a key elsewhere, and not moved the mouse since. */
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
  let leftAt = -Infinity;
  let key: KeyboardEvent | null = null;
  let isMouseUser = false;
  let over: EventTarget | null = null;
  let stay = begin();
  let isGivingBack = false;

  function begin(): Stay {
    // Whoever writes without the mouse has left it anywhere.
    const mouse = isMouseUser || area.value?.contains(over as Node) ? over : null;
    return { since: Date.now(), usedAt: 0, mouse, movedAt: -Infinity, passed: new Set([mouse!]) };
  }

  async function look(): Promise<void> {
    const frame = document.activeElement as HTMLElement | null;
    if (!frame || !isFrame(frame)) inside = null;
    else if (!area.value?.contains(frame)) {
      inside = null;
      from = frame;
    } else if (frame !== inside) {
      inside = frame;
      const now = performance.now();
      const isMeant = await isUsers({
        frame,
        from,
        stay,
        leftAt,
        isTab: key !== null && isTab(key) && key.target === from,
        isReturn: now - leftAt < RETURN_MS,
        isWriting: key !== null && key.timeStamp > Math.max(now - WRITING_MS, stay.movedAt),
      });
      // While the browser tells who has the keyboard, it can't be given back.
      if (!isMeant) setTimeout(giveBack, 0, frame);
    }
  }

  function giveBack(frame: HTMLElement): void {
    leave();
    // The frame may be gone already.
    if (document.activeElement === frame || document.activeElement === document.body) {
      isGivingBack = true;
      frame.blur();
      const isTaken = from?.dispatchEvent(new Event(KEYBOARD_BACK, { cancelable: true })) === false;
      if (!isTaken && from?.isConnected) (from as HTMLElement).focus({ preventScroll: true });
      isGivingBack = false;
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
    if (!isGivingBack) stay = begin();
  };
  useEventListener(document, 'focusin', noteField, { capture: true });
  const noteKey = (event: KeyboardEvent) => {
    key = event;
    isMouseUser = false;
    stay.usedAt = event.timeStamp;
  };
  useEventListener(window, 'keydown', noteKey, { capture: true });
  const noteClick = ({ pointerType, timeStamp }: PointerEvent) => {
    key = null;
    isMouseUser = pointerType === 'mouse';
    stay.usedAt = timeStamp;
    // Who clicks beside all fields has left the one before.
    setTimeout(() => {
      if (document.activeElement === document.body) from = null;
    });
  };
  useEventListener(window, 'pointerdown', noteClick, { capture: true });
  const noteMouse = ({ target }: MouseEvent) => {
    over = target;
    stay.mouse = target;
    stay.movedAt = performance.now();
    if (isFrame(target as Element)) stay.passed.add(target!);
  };
  useEventListener(window, 'mouseover', noteMouse, { capture: true });
}

const isFrame = (element: Element): boolean => element.matches('iframe, webview');
const isTab = (event: KeyboardEvent): boolean =>
  event.key === 'Tab' && !event.defaultPrevented && !event.ctrlKey && !event.altKey && !event.metaKey;

/** While an agent works in a page, the keyboard passes over it, and the page can't take it from what the user writes. */
export function useKeyboardGuard(view: Ref<HTMLElement | null>, isAgents: () => boolean): void {
  watchEffect(() => {
    if (isAgents()) view.value?.setAttribute('tabindex', '-1');
    else view.value?.removeAttribute('tabindex');
  });
  guardKeyboard(view, () => !isAgents());
}
