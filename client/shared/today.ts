import { useNow } from '@vueuse/core';
import { computed } from 'vue';

const now = useNow({ interval: 60_000 });
const day = computed(() => now.value.toDateString());

/**
 * This moment. What a template tells by it, such as "today", is told anew after midnight: the workbench stays open for
 * days.
 */
export function today(): Date {
  void day.value;
  return new Date();
}
