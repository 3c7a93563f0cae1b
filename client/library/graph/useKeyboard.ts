import { computed, nextTick, ref, type ShallowRef } from 'vue';
import { type DrawnEdge, isOwn } from './edges.ts';
import type { GraphNode } from './useDrawing.ts';

interface Options {
  layer: Readonly<ShallowRef<SVGGElement | null>>;
  nodes: () => GraphNode[];
  choose: (id: string) => void;
  bringIntoView: (id: string) => void;
}

/** Tab leads to one node, and the arrows from there to the others. */
export function useKeyboard({ layer, nodes, choose, bringIntoView }: Options) {
  const reached = ref<string | null>(null);
  const tabStop = computed(() => (nodes().find(({ id }) => id === reached.value) ?? nodes()[0])?.id);

  /** Of hundreds of edges, Tab only leads to those of the node that the keyboard has reached. */
  const isAtHand = (edge: DrawnEdge) =>
    isOwn(edge) && [edge.source, edge.target].includes(tabStop.value ?? '');

  function onKey(event: KeyboardEvent, id: string): void {
    const at = nodes().findIndex(node => node.id === id);
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (event.key === 'Enter' || event.key === ' ') choose(id);
    else if (step) void focus(nodes().at((at + step) % nodes().length)?.id);
    else return;
    event.preventDefault();
  }

  function onReached(event: FocusEvent, id: string): void {
    reached.value = id;
    if ((event.target as Element).matches(':focus-visible')) bringIntoView(id);
  }

  async function focus(id?: string): Promise<void> {
    reached.value = id ?? null;
    await nextTick();
    layer.value?.querySelector<SVGGElement>('.node[tabindex="0"]')?.focus();
  }

  return { tabStop, isAtHand, onKey, onReached };
}
