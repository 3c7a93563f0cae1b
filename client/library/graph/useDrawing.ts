/*
 * Keeps the place of each node and the visible part of the graph, and connects both to d3's drag
 * and zoom. Stored coordinates win when they change, and the layout fills in places for nodes that
 * have none. Zooming and panning go through d3, whose zoom event writes the transform back to the
 * view. Measuring needs a mounted drawing with a size, so work that comes up while it is hidden is
 * made up for when it is resized.
 */
import { useResizeObserver } from '@vueuse/core';
import { drag as dragBehaviour } from 'd3-drag';
import { select } from 'd3-selection';
import { type ZoomTransform, zoom as zoomBehaviour, zoomIdentity } from 'd3-zoom';
import {
  nextTick,
  onBeforeUnmount,
  onMounted,
  ref,
  type ShallowRef,
  shallowReactive,
  shallowRef,
  watch,
} from 'vue';
import type { DrawnEdge } from './edges.ts';
import { layOut, type Place } from './layOut.ts';

const SMALLEST = 0.1;
const LARGEST = 4;
const LARGEST_FIT = 1.2;
const MARGIN_PX = 40;
const GLIDE_MS = 300;

export interface GraphNode {
  id: string;
  label: string;
  x?: number | null;
  y?: number | null;
}

interface Options {
  drawing: Readonly<ShallowRef<SVGSVGElement | null>>;
  /** What moves and grows with the view. */
  layer: Readonly<ShallowRef<SVGGElement | null>>;
  nodes: () => GraphNode[];
  edges: () => DrawnEdge[];
  /** The user has put a node elsewhere. */
  onMoved: (id: string, places: ReadonlyMap<string, Place>) => void;
}

/** Where the nodes of a graph are, and which part of it is seen. */
export function useDrawing({ drawing, layer, nodes, edges, onMoved }: Options) {
  const places = shallowReactive(new Map<string, Place>());
  const placeOf = (id: string): Place => places.get(id) ?? { x: 0, y: 0 };
  const view = shallowRef<ZoomTransform>(zoomIdentity);
  const isGliding = ref(false);
  /** Until the user has moved it, the view shows everything. */
  let isViewChosen = false;
  /** Something has changed while the drawing was out of sight, where it has no size. */
  let isBehind = false;

  const size = () => {
    const { clientWidth: width = 0, clientHeight: height = 0 } = drawing.value ?? {};
    return { width, height };
  };

  /** Nothing moves by itself but when entries come; what others have moved takes its new place. */
  async function arrange(before: GraphNode[] = []): Promise<void> {
    isBehind = !size().width;
    if (isBehind) return;
    const known = new Map(before.map(node => [node.id, node]));
    const held = new Set<string>();
    for (const { id, x, y } of nodes()) {
      if (typeof x !== 'number' || typeof y !== 'number') continue;
      held.add(id);
      // Compared with the stored values before, not with the place on screen: a node that was just
      // dragged stays where it was dropped if a refresh still brings its old coordinates.
      const isMoved = x !== known.get(id)?.x || y !== known.get(id)?.y;
      if (isMoved || !places.has(id)) places.set(id, { x, y });
    }
    const ids = nodes().map(({ id }) => id);
    // Without new nodes the layout and the view stay as they are, even if edges have changed or
    // nodes have gone.
    if (ids.every(id => places.has(id) && known.has(id))) return;
    if (ids.some(id => !places.has(id)))
      for (const [id, place] of layOut(ids, edges(), { places, held })) places.set(id, place);
    // The new places must be in the DOM before the bounding box is measured.
    await nextTick();
    if (!isViewChosen) showAll(1);
  }
  watch(nodes, (_nodes, before) => arrange(before));

  const zoom = zoomBehaviour<SVGSVGElement, unknown>()
    .scaleExtent([SMALLEST, LARGEST])
    .on('zoom', ({ transform, sourceEvent }) => {
      view.value = transform;
      // Only gestures carry a source event. Transforms set by code have none, so fitting the view
      // here doesn't count as the user's choice.
      if (sourceEvent) isViewChosen = true;
    });

  function show(transform: ZoomTransform): void {
    if (drawing.value) select(drawing.value).call(zoom.transform, transform);
  }

  function showAll(largest: number): void {
    const box = layer.value?.getBBox();
    const { width, height } = size();
    if (!box?.width || !box.height || !width) return;
    const margin = 2 * MARGIN_PX;
    // A box of 1000 by 400 in a drawing of 800 by 600 gives min(800 / 1080, 600 / 480, 1), about
    // 0.74.
    const scale = Math.min(width / (box.width + margin), height / (box.height + margin), largest);
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
    show(
      zoomIdentity
        .translate(width / 2, height / 2)
        .scale(scale)
        .translate(-x, -y),
    );
  }

  let glide: ReturnType<typeof setTimeout> | undefined;
  function glideTo(move: () => void): void {
    isGliding.value = true;
    // A second press restarts the time, so that the end of the first doesn't cut its glide short.
    clearTimeout(glide);
    glide = setTimeout(() => {
      isGliding.value = false;
    }, GLIDE_MS);
    isViewChosen = true;
    move();
  }
  onBeforeUnmount(() => clearTimeout(glide));

  /** The keyboard also leads to nodes that lie outside the view. */
  function bringIntoView(id: string): void {
    const place = placeOf(id);
    const [x, y] = view.value.apply([place.x, place.y]);
    const { width, height } = size();
    // The smallest distance to the four sides counts: a node 30 px from the left is centred, as it
    // is within the margin of 40.
    const isSeen = Math.min(x, y, width - x, height - y) > MARGIN_PX;
    if (!isSeen && drawing.value) zoom.translateTo(select(drawing.value), place.x, place.y);
  }

  onMounted(() => {
    if (drawing.value) select(drawing.value).call(zoom);
    void arrange();
  });

  let width = 0;
  /** What was in the middle stays there. */
  useResizeObserver(drawing, () => {
    const now = size().width;
    // While hidden, the last visible width is kept for the next comparison.
    if (!now) return;
    // From 800 to 1000 px everything shifts right by 100 px at the same scale. The first
    // measurement has nothing to compare with.
    if (width && now !== width)
      show(
        zoomIdentity
          .translate((now - width) / 2, 0)
          .translate(view.value.x, view.value.y)
          .scale(view.value.k),
      );
    width = now;
    if (isBehind) void arrange();
  });

  const drag = dragBehaviour<SVGGElement, string>()
    .subject((_event, id) => placeOf(id))
    .on('drag', ({ x, y }, id) => places.set(id, { x, y }))
    .on('end', ({ subject, x, y }, id) => {
      // A plain click ends a drag as well, but at the place where it started, and is not reported.
      if (x !== subject.x || y !== subject.y) onMoved(id, places);
    });

  return {
    places,
    placeOf,
    view,
    isGliding,
    bringIntoView,
    fitToScreen: () => glideTo(() => showAll(LARGEST_FIT)),
    resetZoom: () => glideTo(() => show(zoomIdentity)),
    vDraggable: {
      // The id becomes the datum of the element, which d3 hands to the drag handlers.
      mounted: (element: SVGGElement, { value }: { value: string }) =>
        void select(element).datum(value).call(drag),
    },
  };
}
