import { computed, nextTick, onBeforeUnmount, onMounted, type Ref, ref, watch } from 'vue';
import { useKeptScroll } from '../keyboard/useKeptScroll.ts';

type Key = string | number;

interface LongList<Item> {
  items: Item[];
  rowHeight: number;
  itemKey: (item: Item) => Key;
  /** The row that is open somewhere; it comes into view, and Tab leads to it. */
  current?: Key | null;
  /** What is seen stays where it is when rows come or go above it; at the very top the user sees what is new. */
  keepsPlace?: boolean;
  /** Of what stays at the top of the box while the rows scroll. */
  headHeight?: number;
  /** The row that stays below the head while those from `first` on are seen, such as the heading of their group. */
  headingOf?: (first: number) => number;
  /** Headings are read, but the keyboard passes them. */
  isHeading?: (item: Item) => boolean;
}

const SPARE_ROWS = 6;

/** What a long list of equally high rows draws, which is what is seen of it, and how the keyboard moves in it. */
export function useLongList<Item>(box: Readonly<Ref<HTMLElement | null>>, list: LongList<Item>) {
  useKeptScroll(box);
  const scrolled = ref(0);
  const height = ref(0);
  /** Where the keyboard is, or was; that row stays drawn, wherever the list scrolls. */
  const reached = ref<Key | null>(null);

  const indexOf = (key: Key | null | undefined) => list.items.findIndex(item => list.itemKey(item) === key);
  const firstStop = computed(() => list.items.findIndex(item => !list.isHeading?.(item)));
  const tabStop = computed(() => Math.max(0, firstStop.value, indexOf(reached.value)));

  const drawn = computed(() => {
    const top = Math.floor(scrolled.value / list.rowHeight);
    const end = Math.ceil((scrolled.value + height.value) / list.rowHeight) + SPARE_ROWS;
    const places = new Set([list.headingOf?.(top) ?? tabStop.value, tabStop.value]);
    for (let at = Math.max(0, top - SPARE_ROWS); at < end; at++) places.add(at);
    return [...places]
      .sort((a, b) => a - b)
      .flatMap(at => {
        const item = list.items[at];
        return item === undefined ? [] : { item, at, key: list.itemKey(item) };
      });
  });

  const resized = new ResizeObserver(([entry]) => {
    height.value = Math.max(0, (entry?.contentRect.height ?? 0) - (list.headHeight ?? 0));
  });
  onMounted(() => box.value && resized.observe(box.value));
  onBeforeUnmount(() => resized.disconnect());

  // Where a row goes away under the keyboard, the next one takes its place.
  watch(
    () => list.items,
    (items, before) => {
      if (reached.value === null || indexOf(reached.value) >= 0) return;
      const at = before.findIndex(item => list.itemKey(item) === reached.value);
      const next = items[Math.min(at, items.length - 1)];
      reached.value = next === undefined ? null : list.itemKey(next);
    },
  );

  watch(
    () => list.items,
    (_items, before) => {
      if (!list.keepsPlace || !box.value || !scrolled.value) return;
      const top = Math.floor(scrolled.value / list.rowHeight);
      const seen = before.slice(top, Math.ceil((scrolled.value + height.value) / list.rowHeight));
      const now = new Map(list.items.map((item, at) => [list.itemKey(item), at]));
      const shifts = seen.flatMap((item, at) => (now.get(list.itemKey(item)) ?? Number.NaN) - top - at);
      // One of them may have gone its own way, such as to the top.
      const known = shifts.filter(shift => !Number.isNaN(shift)).sort((a, b) => a - b);
      const shift = known[known.length >> 1];
      if (shift) box.value.scrollTop = scrolled.value + shift * list.rowHeight;
    },
    { flush: 'post' },
  );

  /** What was brought into view, so that the user can scroll away from it. */
  let shown: Key | null = null;
  function showCurrent(): void {
    const { current = null } = list;
    const at = indexOf(current);
    if (current === shown || at < 0 || !height.value) return;
    shown = current;
    reached.value = current;
    scrollTo(at);
  }
  // After the place was kept, which would take the row out of view again.
  watch([() => list.current, () => list.items, height], showCurrent, { flush: 'post' });

  function scrollTo(at: number): void {
    const top = at * list.rowHeight;
    if (!box.value) return;
    const covered = list.headingOf ? list.rowHeight : 0;
    const { scrollTop } = box.value;
    if (top < scrollTop + covered) box.value.scrollTop = top - covered;
    else if (top + list.rowHeight > scrollTop + height.value) {
      box.value.scrollTop = top + list.rowHeight - height.value;
    }
  }

  /** Where a key leads from a row; that one is drawn then, and the caller puts the focus into it. */
  async function follow(event: KeyboardEvent, at: number): Promise<number | undefined> {
    const last = list.items.length - 1;
    let target = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: last }[event.key];
    if (target === undefined) return;
    const step = event.key === 'ArrowUp' ? -1 : 1;
    while (list.items[target] !== undefined && list.isHeading?.(list.items[target]!)) target += step;
    const item = list.items[target];
    if (item === undefined) return;
    event.preventDefault();
    reached.value = list.itemKey(item);
    scrollTo(target);
    await nextTick();
    return target;
  }

  const onScroll = () => {
    scrolled.value = box.value?.scrollTop ?? 0;
  };

  return { drawn, tabStop, reached, onScroll, follow };
}
