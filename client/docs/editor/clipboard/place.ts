import type { Node } from '@milkdown/kit/prose/model';
import { type EditorState, Selection, TextSelection, type Transaction } from '@milkdown/kit/prose/state';
import { findTable } from '@milkdown/kit/prose/tables';

/** Puts the cursor to where the next words belong: at the end of what a step has pasted, or below a table. */
export function goBehind(step: Transaction, { selection }: EditorState): Transaction {
  let behind = selection.to;
  step.mapping.maps.at(-1)?.forEach((_from, _to, _start, end) => {
    behind = end;
  });
  const end = Selection.near(step.doc.resolve(behind), -1);
  const table = findTable(end.$head);
  if (table) return goBelow(step, table.pos + table.node.nodeSize);
  const isText = end instanceof TextSelection && !end.$head.parent.type.spec.code;
  return isText ? step.setSelection(end) : step;
}

/** Below a block at which nobody can write is an empty paragraph for what comes next. */
export function goBelow(step: Transaction, place: number): Transaction {
  const next: Node | null = step.doc.nodeAt(place);
  if (next?.type.name !== 'paragraph' || next.childCount > 0)
    step.insert(place, step.doc.type.schema.nodes.paragraph!.create());
  return step.setSelection(TextSelection.create(step.doc, place + 1));
}
