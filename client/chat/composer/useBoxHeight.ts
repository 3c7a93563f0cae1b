import { nextTick, onActivated, type Ref, ref, watch } from 'vue';

const MIN_PX = 90;
const AUTO_MAX_PX = 140;
const MAX_SHARE = 0.6;

/** Fits a text box to its text, or keeps the height that the user has given it. */
export function useBoxHeight(box: Ref<HTMLTextAreaElement | null>, text: () => string) {
  const userHeight = ref<number>();

  function adjust(): void {
    const element = box.value;
    if (!element) return;
    const { style, selectionStart, selectionEnd, value } = element;
    const isAtEnd = selectionStart === value.length && selectionEnd === value.length;
    style.overflowY = 'hidden';
    style.height = 'auto';
    const wanted = element.scrollHeight + element.offsetHeight - element.clientHeight;
    const height = userHeight.value ?? Math.min(wanted, AUTO_MAX_PX);
    style.height = `${height}px`;
    if (wanted > height) style.overflowY = 'auto';
    if (isAtEnd) element.scrollTop = element.scrollHeight;
  }

  /** Follows the pointer from a press on the handle until it is released. */
  function startResize(press: PointerEvent): void {
    const handle = press.currentTarget as HTMLElement;
    const height = box.value?.offsetHeight ?? MIN_PX;
    const max = Math.floor(innerHeight * MAX_SHARE);
    const move = ({ clientY }: PointerEvent) => {
      userHeight.value = Math.max(MIN_PX, Math.min(max, height + press.clientY - clientY));
      adjust();
    };
    handle.setPointerCapture(press.pointerId);
    handle.addEventListener('pointermove', move);
    handle.addEventListener('lostpointercapture', () => handle.removeEventListener('pointermove', move), {
      once: true,
    });
  }

  watch(text, () => nextTick(adjust), { immediate: true });
  // Out of sight, where a message that could not be sent comes back, too, nothing has a size.
  onActivated(adjust);
  return { startResize };
}
