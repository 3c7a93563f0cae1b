import { keydownHandler } from '@milkdown/kit/prose/keymap';
import type { Node } from '@milkdown/kit/prose/model';
import { Plugin, Selection } from '@milkdown/kit/prose/state';
import type { EditorView } from '@milkdown/kit/prose/view';

/** Puts the cursor below the title of a new document, where its text begins. */
export function startBelowTitle(view: EditorView): void {
  const { tr, schema, doc } = view.state;
  tr.insert(doc.content.size, schema.nodes.paragraph!.create()).setMeta('addToHistory', false);
  view.dispatch(tr.setSelection(Selection.atEnd(tr.doc)));
  view.focus();
}

/** Many press Enter first, as if they had just written the title themselves. The line that they want is there. */
export const keepFirstLine = () =>
  new Plugin({
    props: { handleKeyDown: keydownHandler({ Enter: ({ doc, selection }) => isFirstLine(doc, selection) }) },
  });

const isFirstLine = ({ childCount, firstChild, lastChild }: Node, { $head }: Selection): boolean =>
  childCount === 2 &&
  firstChild?.type.name === 'heading' &&
  lastChild?.type.name === 'paragraph' &&
  lastChild.childCount === 0 &&
  $head.parent === lastChild;
