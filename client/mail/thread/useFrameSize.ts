import { useEventListener } from '@vueuse/core';
import { onBeforeUnmount, type Ref } from 'vue';

const SMALLEST = 40;
/** What a mail may take for the height of the window. */
const WINDOW_HEIGHT = 600;
/** Around the text of a mail. */
const MARGIN = 16;
/** Smaller letters can't be read; what is wider still is scrolled. */
const SMALLEST_ZOOM = 0.6;

/**
 * Makes a frame as high as the mail in it. A mail can ask for the height of its window, which is the frame; so it is
 * always measured in a window of one height, or both would make each other grow for ever. Many mails are laid out for a
 * wider page than there is: they are shown smaller, as a whole.
 */
export function useFrameSize(frame: Readonly<Ref<HTMLIFrameElement | null>>): { follow: () => void } {
  let watcher: ResizeObserver | undefined;

  function measure(): void {
    const { value: element } = frame;
    const place = element?.parentElement;
    const page = element?.contentDocument;
    if (!element?.clientWidth || !place || !page) return;
    const { body, documentElement: root } = page;
    // Nothing around the frame moves meanwhile.
    place.style.height = `${place.offsetHeight}px`;
    Object.assign(element.style, { width: '', height: `${WINDOW_HEIGHT}px` });
    root.style.zoom = '';
    const room = element.clientWidth;
    // In a table, only one that would be much too wide breaks its words.
    if (body.scrollWidth > room / SMALLEST_ZOOM) body.style.overflowWrap = 'anywhere';
    const width = body.scrollWidth > room + 1 ? body.scrollWidth + MARGIN : room;
    const isScrolled = room / width < SMALLEST_ZOOM;
    const zoom = isScrolled ? 1 : room / width;
    if (isScrolled) element.style.width = `${width}px`;
    else if (zoom < 1) root.style.zoom = String(zoom);
    element.style.height = `${Math.max(SMALLEST, Math.ceil(body.scrollHeight * zoom) + 2)}px`;
    place.style.height = '';
  }

  function follow(): void {
    watcher?.disconnect();
    const body = frame.value?.contentDocument?.body;
    if (!body) return;
    watcher = new ResizeObserver(measure);
    watcher.observe(body);
    measure();
  }

  // A mail that is scrolled doesn't notice by itself.
  useEventListener('resize', measure);
  onBeforeUnmount(() => watcher?.disconnect());
  return { follow };
}
