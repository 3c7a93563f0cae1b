import type { Node } from '@tiptap/pm/model';
import type { EditorState, Transaction } from '@tiptap/pm/state';
import { diffIndices } from 'node-diff3';

interface Block {
  node: Node;
  /** Equal blocks have equal texts. */
  text: string;
}

/**
 * The step that brings what others have written into an open editor. Where nothing has changed, the cursor and a running
 * composition stay; and the user only undoes their own steps.
 */
export function replaceBlocks(state: EditorState, shown: Block[], next: Block[]): Transaction {
  const changes = diffIndices(
    shown.map(({ text }) => text),
    next.map(({ text }) => text),
  );
  const startOf = (index: number) => shown.slice(0, index).reduce((at, { node }) => at + node.nodeSize, 0);
  const step = state.tr.setMeta('addToHistory', false);
  for (const { buffer1, buffer2 } of changes.toReversed()) {
    const [from, count] = buffer1 as [number, number];
    const [start, added] = buffer2 as [number, number];
    const nodes = next.slice(start, start + added).map(({ node }) => node);
    step.replaceWith(startOf(from), startOf(from + count), nodes);
  }
  return step;
}
