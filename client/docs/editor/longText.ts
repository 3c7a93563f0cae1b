import { keydownHandler } from '@milkdown/kit/prose/keymap';
import type { Node } from '@milkdown/kit/prose/model';
import { type Command, type EditorState, Plugin, Selection, TextSelection } from '@milkdown/kit/prose/state';
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view';
import { hasLongWord } from '../../shared/text.ts';

/**
 * The style sheet lays out only what is seen of a long document. Browsers lose their way in the rest: a cursor ends up
 * in the wrong place, and what is typed into a new line below the view in another one. So the blocks around the cursor
 * are always laid out, and the keys that lead to either end of the text work without the browser.
 */
export const longText = () => new Plugin({ props: { decorations: markNear, handleKeyDown: goToEnds } });

/** Those that the style sheet lays out late. A code block would lose the focus with its first mark. */
const LATE = ['paragraph', 'heading', 'bullet_list', 'ordered_list', 'blockquote'];

function markNear({ doc, selection: { $head } }: EditorState): DecorationSet {
  const at = $head.index(0);
  const marks: Decoration[] = [];
  doc.forEach((block, start, index) => {
    if (holdsLongWord(block)) {
      marks.push(Decoration.node(start, start + block.nodeSize, { class: 'long-word' }));
    }
    if (Math.abs(index - at) > 1 || !LATE.includes(block.type.name)) return;
    marks.push(Decoration.node(start, start + block.nodeSize, { class: 'is-near' }));
  });
  return DecorationSet.create(doc, marks);
}

/** Blocks never change, and most are looked at again with each letter that is typed into another one. */
const known = new WeakMap<Node, boolean>();

function holdsLongWord(block: Node): boolean {
  const before = known.get(block);
  if (before !== undefined) return before;
  const isLong = hasLongWord(block.textContent);
  known.set(block, isLong);
  return isLong;
}

const goTo =
  (end: typeof Selection.atStart, extend: boolean): Command =>
  ({ doc, selection, tr }, dispatch) => {
    const target = end(doc);
    dispatch?.(
      tr
        .setSelection(extend ? TextSelection.between(selection.$anchor, target.$head) : target)
        .scrollIntoView(),
    );
    return true;
  };

const toStart = goTo(Selection.atStart, false);
const toEnd = goTo(Selection.atEnd, false);
const selectToStart = goTo(Selection.atStart, true);
const selectToEnd = goTo(Selection.atEnd, true);
const goToEnds = keydownHandler({
  'Ctrl-Home': toStart,
  'Ctrl-End': toEnd,
  'Shift-Ctrl-Home': selectToStart,
  'Shift-Ctrl-End': selectToEnd,
  // macOS
  'Meta-ArrowUp': toStart,
  'Meta-ArrowDown': toEnd,
  'Shift-Meta-ArrowUp': selectToStart,
  'Shift-Meta-ArrowDown': selectToEnd,
});
