import { useElementBounding } from '@vueuse/core';
import { computed, type Ref } from 'vue';
import type { ChatBrowser } from '../shared/stores/agentBrowser.ts';

const MARGIN = 16;
const SMALLEST = { width: 360, height: 260 };
const BAR = { width: 280, height: 42 };

const clamp = (value: number, lowest: number, highest: number) => Math.max(lowest, Math.min(value, highest));

/**
 * Where the window stands: between the head of the chat and the composer, so that the answer to what it shows can be
 * typed and sent. What the user has chosen stays as it is; only what is drawn follows the room that there is.
 */
export function useGeometry(
  browser: Ref<ChatBrowser>,
  container: Ref<HTMLElement | null>,
  /** The messages of the chat. */
  free: Ref<HTMLElement | null>,
) {
  const all = useElementBounding(container);
  const room = useElementBounding(free);

  /** Of another screen, or before there is a chat, nothing is known but the whole area. */
  const bounds = computed(() => {
    const isKnown = room.height.value > 0;
    const top = isKnown ? room.top.value - all.top.value : 0;
    const bottom = isKnown ? room.bottom.value - all.top.value : all.height.value;
    return { top, bottom, width: all.width.value };
  });
  const box = computed(() => {
    const { top, bottom, width: widest } = bounds.value;
    const { place, ...size } = browser.value.geometry;
    const width = clamp(size.width, SMALLEST.width, widest - 2 * MARGIN);
    const height = clamp(size.height, SMALLEST.height, bottom - top - 2 * MARGIN);
    const x = place ? clamp(place.x, 0, widest - width) : widest - width - MARGIN;
    const y = place ? clamp(place.y, top, bottom - height) : bottom - height - MARGIN;
    return { x, y, width, height };
  });

  const toStyle = ({ x, y, width, height }: typeof box.value) => ({
    left: `${x}px`,
    top: `${y}px`,
    width: `${width}px`,
    height: `${height}px`,
  });
  const style = computed(() => (browser.value.fullscreen ? undefined : toStyle(box.value)));
  const barStyle = computed(() => {
    const { bottom, width } = bounds.value;
    return toStyle({ x: width - BAR.width - MARGIN, y: bottom - BAR.height - MARGIN, ...BAR });
  });

  /** Follows the pointer from where it was pressed until it is let go. */
  function follow(event: PointerEvent, move: (dx: number, dy: number) => void): void {
    const handle = event.currentTarget as HTMLElement;
    handle.setPointerCapture(event.pointerId);
    const onMove = ({ clientX, clientY }: PointerEvent) =>
      move(clientX - event.clientX, clientY - event.clientY);
    handle.addEventListener('pointermove', onMove);
    handle.addEventListener('lostpointercapture', () => handle.removeEventListener('pointermove', onMove), {
      once: true,
    });
  }

  function drag(event: PointerEvent): void {
    const isControl = (event.target as Element).closest('button, input, form');
    if (browser.value.fullscreen || isControl) return;
    const { x, y } = box.value;
    const { geometry } = browser.value;
    follow(event, (dx, dy) => {
      const { top, bottom, width } = bounds.value;
      const { width: ownWidth, height } = box.value;
      geometry.place = { x: clamp(x + dx, 0, width - ownWidth), y: clamp(y + dy, top, bottom - height) };
    });
  }

  function resize(event: PointerEvent): void {
    event.preventDefault();
    const { x, y, width, height } = box.value;
    const { geometry } = browser.value;
    geometry.place = { x, y };
    follow(event, (dx, dy) => {
      const { bottom, width: widest } = bounds.value;
      geometry.width = clamp(width + dx, SMALLEST.width, widest - x);
      geometry.height = clamp(height + dy, SMALLEST.height, bottom - y);
    });
  }

  return { style, barStyle, drag, resize };
}
