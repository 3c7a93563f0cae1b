/*
 * Makes the drawn page a target for components dragged from the editor or within the page. Each
 * outermost card gets a handle that carries its index, and `positionAt` turns the height of the
 * pointer into the place of the drop. The cards themselves stay where they are: a drop only sends
 * an `add` or `move` message through `_editor`. Setup must follow the drawing, since the indexes
 * are fixed then.
 */
import type { PageNode } from '../../../shared/records/apps.ts';
import { EDITOR_COMPONENT_TYPES } from '../blocks/index.ts';
import { element } from '../element.ts';
import { initPayload } from '../state.ts';
import { t } from '../texts.ts';
import { indicatorTop, positionAt, rootComponents } from './places.ts';

/**
 * An `ADD` drag carries the type of a component, a `MOVE` drag the index of a card as text.
 */
const ADD = 'text/vnxapp-component';
const MOVE = 'text/vnxapp-move';
const INSET = 20;

/** Whether components can be put into the page and moved in it: a plain column of the workbench's own. */
export const isCanvas = (layout: PageNode): boolean =>
  layout.type === 'rows' &&
  'children' in layout &&
  layout.children.every(({ type }) => EDITOR_COMPONENT_TYPES.includes(type));

/** Lets the user put components into the page and move them; the editor changes the page and shows it again. */
export function setupEditorCanvas(root: HTMLElement): void {
  document.body.classList.add('vnx-editor-mode');
  const indicator = element('div', { className: 'vnx-editor-drop-indicator', hidden: true });
  document.body.append(indicator);
  const hide = () => {
    indicator.hidden = true;
  };

  const cards = rootComponents(root);
  cards.find(card => card.dataset.vnxNodeId === initPayload.selected)?.classList.add('vnx-editor-selected');
  for (const [index, card] of cards.entries()) card.append(handle(card, index, hide));
  if (cards.length === 0) root.append(element('div', { className: 'vnx-editor-empty' }, t('emptyCanvas')));
  publishLayout(root);

  root.addEventListener('dragover', event => {
    const kind = kindOf(event);
    if (!kind) return;
    // Without this the browser refuses the drop. Drags of other kinds have returned before and
    // keep their default.
    event.preventDefault();
    event.dataTransfer!.dropEffect = kind === MOVE ? 'move' : 'copy';
    const box = root.getBoundingClientRect();
    Object.assign(indicator.style, {
      left: `${Math.round(box.left + INSET)}px`,
      width: `${Math.round(Math.max(0, box.width - 2 * INSET))}px`,
      top: `${indicatorTop(root, event.clientY)}px`,
    });
    indicator.hidden = false;
  });
  root.addEventListener('dragleave', event => {
    // The event also fires between elements inside the root; the line goes only when the pointer
    // enters something outside it, or nothing.
    if (!root.contains(event.relatedTarget as Node | null)) hide();
  });
  root.addEventListener('drop', event => {
    const kind = kindOf(event);
    if (!kind) return;
    event.preventDefault();
    // The browser gives out the data only on drop; during `dragover` just the types can be read,
    // so `kindOf` relies on those.
    const carried = event.dataTransfer!.getData(kind);
    // Counted with the dragged card still in its place: of three cards, the first one dropped
    // below the others sends source 0 and target 3.
    const index = positionAt(root, event.clientY);
    // What a drag carries is any text, so only a known type, or below plain digits, is passed on.
    if (kind === ADD && EDITOR_COMPONENT_TYPES.includes(carried)) {
      window.vnx!._editor({ type: 'add', componentType: carried, index });
    }
    if (kind === MOVE && /^\d+$/.test(carried)) {
      window.vnx!._editor({ type: 'move', sourceIndex: Number(carried), targetIndex: index });
    }
  });
  // On the document, so that a drag that ends outside the root hides the line too.
  for (const end of ['dragend', 'drop']) document.addEventListener(end, hide);
}

function kindOf({ dataTransfer }: DragEvent): typeof ADD | typeof MOVE | undefined {
  return ([ADD, MOVE] as const).find(type => dataTransfer?.types.includes(type));
}

/** By it a component is dragged to another place. */
function handle(card: HTMLElement, index: number, hideIndicator: () => void): HTMLElement {
  const title = t('dragToReorder');
  const button = element(
    'button',
    { className: 'vnx-editor-handle', type: 'button', draggable: true, title },
    '⠿',
  );
  button.ariaLabel = title;
  button.addEventListener('dragstart', event => {
    event.dataTransfer!.effectAllowed = 'move';
    event.dataTransfer!.setData(MOVE, String(index));
    card.classList.add('vnx-editor-dragging');
    hideIndicator();
  });
  button.addEventListener('dragend', () => {
    card.classList.remove('vnx-editor-dragging');
    hideIndicator();
  });
  return button;
}

/** Tells the editor where the components lie, as it takes what is dropped on the frame. */
function publishLayout(root: HTMLElement): void {
  let frame = 0;
  const publish = () => {
    // Several events before the next frame end in one message, with the places measured in that
    // frame.
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      const blocks = rootComponents(root).map(card => {
        const { top, bottom } = card.getBoundingClientRect();
        return { top, bottom };
      });
      window.vnx!._editor({ type: 'layout', blocks });
    });
  };
  publish();
  window.addEventListener('resize', publish);
  // Scroll events of inner boxes don't bubble, but they are heard while capturing.
  document.addEventListener('scroll', publish, true);
}
