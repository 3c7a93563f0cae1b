import { connectLinks } from './links.ts';
import { sanitise } from './sanitise.ts';
import { typesetFormulas } from './typeset.ts';

export interface DrawnBlock {
  html: string;
  nodes: ChildNode[];
}

/**
 * Shows rendered blocks in an element that belongs to this function alone. Blocks at the beginning that are
 * there already stay untouched, with the user's selection in them.
 */
export function drawBlocks(container: HTMLElement, blocks: string[], drawn: DrawnBlock[]): DrawnBlock[] {
  const changed = blocks.findIndex((html, at) => html !== drawn[at]?.html);
  const kept = changed < 0 ? blocks.length : changed;
  for (const { nodes } of drawn.slice(kept)) for (const node of nodes) node.remove();
  const added = blocks.slice(kept).map(html => {
    const tree = sanitise(html);
    connectLinks(tree);
    for (const table of tree.querySelectorAll('table')) wrap(table);
    typesetFormulas(tree);
    const nodes = [...tree.childNodes];
    container.append(tree);
    return { html, nodes };
  });
  return [...drawn.slice(0, kept), ...added];
}

/** A wide table scrolls in a box of its own. */
function wrap(table: HTMLTableElement): void {
  const box = document.createElement('div');
  box.className = 'table-wrapper';
  table.replaceWith(box);
  box.append(table);
}
