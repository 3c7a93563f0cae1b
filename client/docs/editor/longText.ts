import { keydownHandler } from '@milkdown/kit/prose/keymap';
import { type Command, type EditorState, Plugin, Selection, TextSelection } from '@milkdown/kit/prose/state';
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view';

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
    if (Math.abs(index - at) > 1 || !LATE.includes(block.type.name)) return;
    marks.push(Decoration.node(start, start + block.nodeSize, { class: 'is-near' }));
  });
  return DecorationSet.create(doc, marks);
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
