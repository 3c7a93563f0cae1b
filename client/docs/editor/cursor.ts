import { isHistoryTransaction } from '@milkdown/kit/prose/history';
import {
  type EditorState,
  NodeSelection,
  Plugin,
  type Selection,
  TextSelection,
  type Transaction,
} from '@milkdown/kit/prose/state';
import { goBelow } from './clipboard/place.ts';

/** The cursor stays where the user goes on typing, also on a busy machine and behind a new divider. */
export function keepCursor(): Plugin {
  /** Where each change has left the cursor, until the next frame is over. */
  const past: Selection[] = [];

  /** New list items put the cursor back to where they first saw it, one frame later: in the midst of a word by then. */
  function isRestored(step: Transaction, now: EditorState): boolean {
    const isByUser = step.scrolledIntoView || step.storedMarksSet || step.getMeta('pointer');
    if (step.docChanged || isByUser || step.selection.eq(now.selection)) return false;
    return past.some(selection => selection.eq(step.selection));
  }

  return new Plugin({
    filterTransaction: (step, now) => !isRestored(step, now),
    appendTransaction(steps, before, now) {
      const isTyped = before.selection instanceof TextSelection && !steps.some(isHistoryTransaction);
      return isTyped && before.doc !== now.doc ? leaveDivider(now) : null;
    },
    view: () => ({
      update({ state }, before) {
        if (state.doc === before.doc) return;
        past.push(state.selection);
        // Each by itself: one that comes right behind a frame still has its own before it.
        requestAnimationFrame(() => setTimeout(() => past.shift()));
      },
    }),
  });
}

/** A new divider is selected, and the next letter would replace it. */
function leaveDivider({ selection, tr }: EditorState): Transaction | null {
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== 'hr') return null;
  return goBelow(tr, selection.to);
}
