/*
 * Builds the page from its tree of nodes. `mountNode` makes a grid for `rows` and `cols` and calls
 * itself for each child; any other node goes to `mountComponent`, which resolves the props, draws
 * a card and runs the factory for the type. Instances with an id are kept in `instances`, where
 * `setState` finds those to update when a template may have changed.
 */
import type { PageBlock, PageLayout, PageNode } from '../../shared/records/apps.ts';
import { execAction } from './actions.ts';
import { COMPONENTS } from './blocks/index.ts';
import { selectable } from './editor/select.ts';
import { element, errorBox } from './element.ts';
import {
  type Context,
  hasTemplate,
  type Instance,
  initPayload,
  instances,
  resolveDeep,
  setState,
} from './state.ts';
import { t } from './texts.ts';

const GAP = 12;
/** The height that a component needs to be of use. */
const LEAST_PX: Record<string, number> = { ChatPanel: 180, MediaView: 140 };
const LEAST_OF_OTHERS_PX = 110;

const isLayout = (node: PageNode): node is PageLayout => node.type === 'rows' || node.type === 'cols';

/** Draws a node of the page document and all below it. What shares the height of the page has only a part of it. */
export function mountNode(node: PageNode, container: HTMLElement, sharesHeight = true): void {
  if (!isLayout(node)) {
    const instance = mountComponent(node, container, sharesHeight);
    // Entered only after the factory has run, so a `setState` during that run doesn't update this
    // component yet.
    if (node.id) instances.set(node.id, instance);
    return;
  }
  const { type, children, gap = GAP, sizes } = node;
  // Sizes count only if there is one for each child: two children with three sizes get `1fr 1fr`.
  const tracks = sizes?.length === children.length ? sizes : children.map(() => '1fr');
  const grid = element('div', { className: 'vnx-layout' });
  grid.style.gap = `${gap}px`;
  grid.style[type === 'rows' ? 'gridTemplateRows' : 'gridTemplateColumns'] = tracks.join(' ');
  container.append(grid);
  for (const [index, child] of children.entries()) {
    // A row shares the height only if its own track is measured in `fr`. Columns don't divide the
    // height, so their children take over what holds for the whole grid.
    const shares = type === 'rows' ? String(tracks[index]).endsWith('fr') : sharesHeight;
    const cell = element('div', { className: shares ? 'vnx-cell vnx-cell--shares' : 'vnx-cell' });
    grid.append(cell);
    mountNode(child, cell, shares);
  }
}

/** Draws a component in a card of its own. */
function mountComponent(node: PageBlock, container: HTMLElement, sharesHeight: boolean): Instance {
  const { id, type, props: rawProps = {}, on = {} } = node;
  const props = resolveDeep(rawProps);
  const card = element('div', { className: 'vnx-comp' });
  if (initPayload.editor && id) selectable(card, id, type);
  if (props.title) card.append(element('div', { className: 'vnx-comp-title' }, String(props.title)));
  const body = element('div', { className: 'vnx-comp-body' });
  // Half a form is of no use.
  if (sharesHeight && type !== 'Form') {
    body.classList.add('vnx-comp-body--part');
    body.style.setProperty('--least', `${LEAST_PX[type] ?? LEAST_OF_OTHERS_PX}px`);
  }
  card.append(body);
  container.append(card);

  // The raw props are kept because each state change resolves the templates from them again;
  // resolved ones have none left.
  const instance: Instance = { id, rawProps, hasTemplates: hasTemplate(rawProps) };
  const appId = new URLSearchParams(location.search).get('app')!;
  const context: Context = {
    vnx: window.vnx!,
    appId,
    t,
    // `hasOwn` keeps an event called `toString` from finding what every object inherits.
    emit: event => execAction(Object.hasOwn(on, event) ? on[event] : null, card),
    setState: patch => setState(id, patch),
    fsFileUrl: path =>
      `/api/apps/${encodeURIComponent(appId)}/bridge/fs-file?path=${encodeURIComponent(path)}`,
  };
  const factory = COMPONENTS.get(type);
  // An unknown type still gives an instance, only without operations, and the rest of the page is
  // drawn.
  if (!factory) body.append(errorBox(`unknown component: ${type}`));
  const { update, sendMessage } = factory?.(body, props, context) ?? {};
  return Object.assign(instance, { update, sendMessage });
}
