import { commandsCtx, schemaCtx } from '@milkdown/kit/core';
import type { Ctx } from '@milkdown/kit/ctx';
import { addRowAfterCommand } from '@milkdown/kit/preset/gfm';
import { findParentNodeType } from '@milkdown/kit/prose';
import { chainCommands } from '@milkdown/kit/prose/commands';
import { keydownHandler } from '@milkdown/kit/prose/keymap';
import { liftListItem, sinkListItem } from '@milkdown/kit/prose/schema-list';
import { type Command, Plugin, Selection } from '@milkdown/kit/prose/state';
import { goToNextCell, isInTable, nextCell, selectionCell } from '@milkdown/kit/prose/tables';

interface Options {
  /** What stands behind the editor and all of its buttons. */
  end: HTMLElement;
}

/**
 * Tab leads through the cells of a table, where the last opens a new row, and indents a list; else it leaves the editor.
 * Enter goes down in a table, as in a spreadsheet, and leaves it behind its last row.
 */
export function movingKeys(ctx: Ctx, { end }: Options): Plugin {
  const item = ctx.get(schemaCtx).nodes.list_item!;
  const addRow: Command = state => isInTable(state) && ctx.get(commandsCtx).call(addRowAfterCommand.key);
  /** The first item of a list can't be indented. */
  const stayInList: Command = state => findParentNodeType(state.selection.$from, item) !== undefined;
  /** The browser goes on from there: next in the page are the buttons of tables and the code of this document. */
  const leave: Command = () => {
    end.focus();
    return false;
  };
  return new Plugin({
    props: {
      handleKeyDown(view, event) {
        const addRowAndGoOn: Command = (state, dispatch) =>
          addRow(state, dispatch) && goToCell(1)(view.state, dispatch);
        return keydownHandler({
          Tab: chainCommands(goToCell(1), addRowAndGoOn, sinkListItem(item), stayInList, leave),
          'Shift-Tab': chainCommands(goToCell(-1), liftListItem(item)),
          Enter: goToCellBelow,
        })(view, event);
      },
    },
  });
}

/** Behind what is in the cell: selected, the next letter would replace it. */
const goToCell =
  (direction: 1 | -1): Command =>
  (state, dispatch) =>
    goToNextCell(direction)(
      state,
      dispatch && (step => dispatch(step.setSelection(Selection.near(step.selection.$to, -1)))),
    );

const goToCellBelow: Command = (state, dispatch) => {
  const below = isInTable(state) && nextCell(selectionCell(state), 'vert', 1);
  if (!below) return false;
  const end = below.pos + below.nodeAfter!.nodeSize;
  dispatch?.(state.tr.setSelection(Selection.near(state.doc.resolve(end), -1)).scrollIntoView());
  return true;
};
