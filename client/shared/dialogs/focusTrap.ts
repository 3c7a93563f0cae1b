import { type MaybeRefOrGetter, nextTick, onBeforeUnmount, onMounted, type Ref, toValue, watch } from 'vue';
import { focusableElements } from '../keyboard/focusable.ts';
import { returnFocus } from '../keyboard/returnFocus.ts';

/** The open traps; only the last one holds the keyboard. */
const open: symbol[] = [];

interface TrapOptions {
  onEscape?: () => void;
  /** Gets the focus first, if it is there; otherwise the first element that can take it. */
  initialFocus?: MaybeRefOrGetter<HTMLElement | null | undefined>;
}

/** Keeps the keyboard inside a dialog while it is open, and gives the focus back afterwards. */
export function useFocusTrap(
  isOpen: Ref<boolean>,
  container: Ref<HTMLElement | null | undefined>,
  { onEscape, initialFocus }: TrapOptions = {},
): void {
  const trap = Symbol('focus trap');
  /** Noted before the dialog's content is there, which may take the keyboard itself. */
  let before = document.activeElement;
  /** The key that has opened the dialog is still held: it answers nothing there. */
  let isKeyHeld = true;

  function onKey(event: KeyboardEvent): void {
    const dialog = container.value;
    if (!dialog || open.at(-1) !== trap || isInMenuAbove(event.target, dialog)) return;
    isKeyHeld &&= event.repeat;
    if (isKeyHeld) event.preventDefault();
    else if (event.key === 'Escape' && !event.isComposing) {
      event.preventDefault();
      event.stopImmediatePropagation();
      onEscape?.();
    } else if (event.key === 'Tab') {
      const next = nextInCircle(dialog, event.shiftKey);
      if (!next) return;
      event.preventDefault();
      next.focus();
    }
  }

  async function hold(): Promise<void> {
    if (!container.value?.contains(document.activeElement)) before = document.activeElement;
    isKeyHeld = true;
    open.push(trap);
    document.addEventListener('keydown', onKey, true);
    await nextTick();
    const dialog = container.value;
    if (dialog) (toValue(initialFocus) ?? focusableElements(dialog)[0] ?? dialog).focus();
  }

  function release(): void {
    const at = open.indexOf(trap);
    if (at < 0) return;
    open.splice(at, 1);
    document.removeEventListener('keydown', onKey, true);
    const isCovered = at < open.length;
    if (!isCovered) returnFocus(before);
  }

  onMounted(() => watch(isOpen, now => (now ? void hold() : release()), { immediate: true }));
  onBeforeUnmount(release);
}

/** Where Tab leads when it would leave the dialog; nothing when the usual order is right. */
function nextInCircle(dialog: HTMLElement, backwards: boolean): HTMLElement | undefined {
  const elements = focusableElements(dialog);
  const first = elements[0];
  const last = elements.at(-1);
  if (!first || !last) return dialog;
  const focused = document.activeElement;
  const edge = backwards ? first : last;
  if (focused === edge || focused === dialog || !dialog.contains(focused)) return backwards ? last : first;
}

/** Menus opened from a dialog lie above it in the page and answer their own keys. */
function isInMenuAbove(target: EventTarget | null, dialog: HTMLElement): boolean {
  return target instanceof Element && !dialog.contains(target) && target.closest('.menu') !== null;
}
