/*
 * Holds the one state of joining, the node an edge starts from, and turns clicks and menu choices
 * into callbacks. While a start is set, the next other node that is clicked or asked for its menu
 * completes the edge. Nothing is stored here: the callbacks get the edge or the id.
 */
import { PanelRight, Spline, Trash2, Unlink } from '@lucide/vue';
import { ref, watch } from 'vue';
import { useI18n } from 'vue-i18n';
import { openMenu } from '../../shared/menu.ts';
import { type DrawnEdge, isOwn } from './edges.ts';
import type { GraphNode } from './useDrawing.ts';

interface Options {
  nodes: () => GraphNode[];
  onOpen: (id: string) => void;
  onJoined: (edge: { source: string; target: string; type: 'manual' }) => void;
  onParted: (edge: DrawnEdge) => void;
}

/** Nodes are joined from the menu of the first, by choosing the second; all other clicks open a node. */
export function useJoining({ nodes, onOpen, onJoined, onParted }: Options) {
  const { t } = useI18n();
  /** The node from which the user draws an edge. */
  const start = ref<string | null>(null);
  // If the start leaves the list, joining ends, as an edge could otherwise begin at a node that is
  // no longer there.
  watch(nodes, now => {
    if (!now.some(({ id }) => id === start.value)) endJoining();
  });

  function endJoining(): void {
    start.value = null;
  }

  function choose(id: string): void {
    // Choosing the start itself opens it and leaves joining active.
    if (start.value && start.value !== id) joinTo(id);
    else onOpen(id);
  }

  function joinTo(id: string): void {
    if (start.value) onJoined({ source: start.value, target: id, type: 'manual' });
    endJoining();
  }

  function openNodeMenu(event: MouseEvent, id: string): void {
    if (start.value && start.value !== id) {
      joinTo(id);
      return;
    }
    // On the start node the same item cancels joining; on others it is only reached while no start
    // is set.
    const isStart = start.value === id;
    openMenu(event, [
      {
        label: t(isStart ? 'library.graph.cancelConnect' : 'library.graph.connectTo'),
        icon: isStart ? Unlink : Spline,
        run: () => {
          start.value = isStart ? null : id;
        },
      },
      { label: t('library.graph.viewDetail'), icon: PanelRight, run: () => onOpen(id) },
    ]);
  }

  const openEdgeMenu = (event: MouseEvent, edge: DrawnEdge) =>
    openMenu(event, [
      {
        label: t('library.graph.deleteEdge'),
        icon: Trash2,
        danger: true,
        disabled: !isOwn(edge),
        run: () => onParted(edge),
      },
    ]);

  return { start, choose, endJoining, openNodeMenu, openEdgeMenu };
}
