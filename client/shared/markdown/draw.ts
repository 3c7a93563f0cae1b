import { letKeysScroll } from '../keyboard/scrollKeys.ts';
import { hasLongWord } from '../text.ts';
import { connectLinks } from './links.ts';
import { sanitise } from './sanitise.ts';
import { typesetFormulas } from './typeset.ts';

/** Blocks lie in parts of about this many, each of which is laid out by itself. */
const PART_LENGTH = 24;
const HEADINGS = 'h1, h2, h3, h4';

export interface DrawnBlock {
  html: string;
  nodes: ChildNode[];
}

/**
 * Shows rendered blocks in an element that belongs to this function alone. Blocks at the beginning that are
 * there already stay untouched, with the user's selection in them.
 */
export function drawBlocks(container: HTMLElement, rendered: string[], drawn: DrawnBlock[]): DrawnBlock[] {
  const blocks = drawn.length > 0 ? rendered : joinBlocks(rendered);
  const changed = blocks.findIndex((html, at) => html !== drawn[at]?.html);
  const kept = drawn.slice(0, changed < 0 ? blocks.length : changed);
  for (const { nodes } of drawn.slice(kept.length)) for (const node of nodes) node.remove();
  while (container.lastElementChild?.childNodes.length === 0) container.lastElementChild.remove();

  const added = blocks.slice(kept.length).map(html => {
    const tree = drawBlock(html);
    const nodes = [...tree.childNodes];
    partFor(tree, container).append(tree);
    return { html, nodes };
  });
  return [...kept, ...added];
}

/** Most texts are drawn once and never change; that is quickest in large pieces. */
function joinBlocks(blocks: string[]): string[] {
  const count = Math.ceil(blocks.length / PART_LENGTH);
  return Array.from({ length: count }, (_, at) =>
    blocks.slice(at * PART_LENGTH, (at + 1) * PART_LENGTH).join(''),
  );
}

function drawBlock(html: string): DocumentFragment {
  const tree = sanitise(html);
  for (const field of tree.querySelectorAll('input:not([type="checkbox"])')) field.remove();
  for (const task of tree.querySelectorAll('input')) {
    task.ariaLabel = task.parentElement?.textContent.trim().split('\n', 1)[0] || null;
  }
  connectLinks(tree);
  for (const block of tree.children) block.classList.toggle('long-word', hasLongWord(block.textContent));
  for (const table of tree.querySelectorAll('table')) wrap(table);
  for (const area of tree.querySelectorAll('pre, .table-wrapper')) letKeysScroll(area);
  typesetFormulas(tree);
  return tree;
}

/** Where a block goes. A new part begins only where its style can keep the gap between the blocks. */
function partFor(block: DocumentFragment, container: HTMLElement): Element {
  const last = container.lastElementChild;
  const next = block.firstElementChild;
  const canBegin =
    next?.matches(HEADINGS) || (next?.matches('p') && !last?.lastElementChild?.matches(HEADINGS));
  if (last && (last.childElementCount < PART_LENGTH || !canBegin)) return last;
  const part = document.createElement('div');
  part.className = 'md-body';
  container.append(part);
  return part;
}

/** A wide table scrolls in a box of its own. */
function wrap(table: HTMLTableElement): void {
  const box = document.createElement('div');
  box.className = 'table-wrapper';
  table.replaceWith(box);
  box.append(table);
}
