import { TableNodeView } from '@milkdown/kit/component/table-block';
import { tableSchema } from '@milkdown/kit/preset/gfm';
import { $view } from '@milkdown/kit/utils';

/** Leaves presses in cells to the editor, which puts the cursor there; of itself it selects all that is in the cell. */
class Table extends TableNodeView {
  override stopEvent(event: Event): boolean {
    const isPress = event.type === 'mousedown' || event.type === 'pointerdown';
    return isPress ? (event.target as Element).closest('button') !== null : super.stopEvent(event);
  }
}

export const tableView = $view(
  tableSchema.node,
  ctx => (node, view, getPos) => new Table(ctx, node, view, getPos),
);
