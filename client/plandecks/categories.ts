import { computed, reactive, ref } from 'vue';
import { api } from '../shared/api/index.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { sharedRead } from '../shared/live/sharedRead.ts';
import { whileShown } from '../shared/live/whileShown.ts';
import { moveCategory, sortCategories } from './list/arrange.ts';

export type Categories = ReturnType<typeof useCategories>;

/** Under which names the user files the cards. */
export function useCategories() {
  /** As they were made. */
  const names = ref<string[]>([]);
  /** As the user has put them; it may lack some. */
  const order = ref<string[]>([]);
  const sorted = computed(() =>
    order.value.length > 0 ? sortCategories(names.value, order.value) : names.value,
  );

  const read = sharedRead(api.getPlandeckCategories, answer => {
    names.value = answer.categories ?? [];
    order.value = answer.order ?? [];
  });
  /** A failed read keeps the old ones. */
  const refresh = () => read().catch(() => {});

  async function add(name: string): Promise<void> {
    await api.createPlandeckCategory(name);
    await refresh();
  }

  async function remove(name: string): Promise<void> {
    await api.deletePlandeckCategory(name);
    await refresh();
  }

  /** The new order shows at once, and stays until the next look if it can't be saved. */
  async function move(name: string, target: string): Promise<void> {
    if (name === target || ![name, target].every(known => sorted.value.includes(known))) return;
    order.value = moveCategory(sorted.value, name, target);
    await api.setPlandeckCategoryOrder(order.value);
  }

  whileShown(() => {
    void refresh();
    sseBus.onReconnected(refresh);
    return () => sseBus.offReconnected(refresh);
  });

  return reactive({ names, order, sorted, add, remove, move });
}
