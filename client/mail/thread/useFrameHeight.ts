import { onBeforeUnmount, type Ref, ref } from 'vue';

const SMALLEST = 40;
/** What a mail may take for the height of the window. */
const WINDOW_HEIGHT = 600;

/**
 * Makes a frame as high as the mail in it. A mail can ask for the height of its window, which is the frame; so it is
 * always measured in a window of one height, or both would make each other grow for ever.
 */
export function useFrameHeight(frame: Readonly<Ref<HTMLIFrameElement | null>>) {
  const height = ref(SMALLEST);
  let watcher: ResizeObserver | undefined;

  function measure(): void {
    const { value: element } = frame;
    const body = element?.contentDocument?.body;
    if (!element || !body) return;
    const { parentElement: place } = element;
    // Nothing around the frame moves meanwhile.
    if (place) place.style.height = `${place.offsetHeight}px`;
    element.style.height = `${WINDOW_HEIGHT}px`;
    height.value = Math.max(SMALLEST, body.scrollHeight + 2);
    element.style.height = `${height.value}px`;
    if (place) place.style.height = '';
  }

  function follow(): void {
    watcher?.disconnect();
    const body = frame.value?.contentDocument?.body;
    if (!body) return;
    watcher = new ResizeObserver(measure);
    watcher.observe(body);
    measure();
  }

  onBeforeUnmount(() => watcher?.disconnect());
  return { height, follow };
}
