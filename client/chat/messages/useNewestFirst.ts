import { computed, onMounted, type Ref, ref } from 'vue';

const FIRST = 12;
const BATCH = 24;

/** Shows the end of a long list at once, and what is above it as soon as the page has nothing better to do. */
export function useNewestFirst<Item>(items: Ref<Item[]>): Ref<Item[]> {
  const count = ref(FIRST);
  function showMore(): void {
    if (count.value >= items.value.length) {
      count.value = Number.POSITIVE_INFINITY;
      return;
    }
    count.value += BATCH;
    requestIdleCallback(showMore);
  }
  onMounted(() => requestIdleCallback(showMore));
  return computed(() => (count.value < items.value.length ? items.value.slice(-count.value) : items.value));
}
