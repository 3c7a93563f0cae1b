import { Fragment, type Node, type Schema, Slice } from '@milkdown/kit/prose/model';
import { type EditorState, Selection, TextSelection, type Transaction } from '@milkdown/kit/prose/state';
import { isInTable, selectedRect, TableMap } from '@milkdown/kit/prose/tables';
import { changeBlock } from '../../../shared/editing/replaceBlocks.ts';
import { inOneParagraph } from './lines.ts';
import { goBehind } from './place.ts';

/**
 * In a table, cells go into cells, and all else into the one where the cursor is. Elsewhere cells become a table, and what
 * has none is null.
 */
export function pasteCells(state: EditorState, slice: Slice): Transaction | null {
  const part = copiedPart(slice);
  const rows = rowsOf(part);
  const isTable = isInTable(state);
  if (!rows && !isTable) return null;
  const cells = rows ?? [[inOneParagraph(part, state.schema)]];
  if (cells.length > 1 || cells[0]!.length > 1) {
    if (isTable) return fillCells(state, cells);
    return goBehind(state.tr.replaceSelectionWith(tableOf(cells, state.schema)), state);
  }
  const isSelected = !(state.selection instanceof TextSelection);
  if (isTable && isSelected) return fillCells(state, cells);
  return state.tr.replaceSelection(new Slice(cells[0]![0]!, 0, 0));
}

/**
 * Without the list, quote or table in which it stood, where only a part of that was copied. Paragraphs that come into a
 * table have been given a cell each by the editor.
 */
function copiedPart({ content, openStart, openEnd }: Slice): Fragment {
  if (areCells(content)) return Fragment.from(content.content.flatMap(({ children }) => children));
  let part = content;
  for (let open = Math.min(openStart, openEnd); open > 0 && part.childCount === 1; open--) {
    part = part.firstChild!.content;
  }
  return part;
}

/** What is in copied cells, without empty rows at the end; null when it isn't cells alone. */
function rowsOf(part: Fragment): Fragment[][] | null {
  const { content } = part;
  const contentsOf = (cells: readonly Node[]) =>
    cells.map(cell => cell.firstChild?.content ?? Fragment.empty);
  if (areCells(part)) return [contentsOf(content)];
  const rows = areAll(part, /table/)
    ? content.flatMap(({ children }) => children)
    : areAll(part, /row/)
      ? content
      : [];
  const filled = rows.slice(0, rows.findLastIndex(({ textContent }) => textContent) + 1);
  return filled.length > 0 ? filled.map(({ children }) => contentsOf(children)) : null;
}

const areAll = ({ content }: Fragment, roles: RegExp): boolean =>
  content.length > 0 && content.every(({ type }) => roles.test(type.spec.tableRole ?? ''));
const areCells = (part: Fragment): boolean => areAll(part, /cell$/);

/** Its first row has the heads, and there is always another. */
function tableOf(rows: Fragment[][], { nodes }: Schema): Node {
  const row = (contents: Fragment[], kind: 'table_header' | 'table_cell') =>
    contents.map(content => nodes[kind]!.create(null, nodes.paragraph!.create(null, content)));
  const [heads, ...others] = rows.length > 1 ? rows : [rows[0]!, rows[0]!.map(() => Fragment.empty)];
  return nodes.table!.create(null, [
    nodes.table_header_row!.create(null, row(heads!, 'table_header')),
    ...others.map(contents => nodes.table_row!.create(null, row(contents, 'table_cell'))),
  ]);
}

/** From the selected cell on, with new rows and columns where there are too few. */
function fillCells(state: EditorState, rows: Fragment[][]): Transaction {
  const { table, tableStart, top, left } = selectedRect(state);
  const { table_row: rowType, table_cell: cell, table_header: header, paragraph } = state.schema.nodes;
  const width = Math.max(table.firstChild!.childCount, left + Math.max(...rows.map(({ length }) => length)));
  const height = Math.max(table.childCount, top + rows.length);
  const filled = Array.from({ length: height }, (_, y) => {
    const row = table.maybeChild(y);
    const cells = Array.from({ length: width }, (_, x) => {
      const before = row?.maybeChild(x);
      const content = rows[y - top]?.[x - left];
      if (before && !content) return before;
      const attrs = (before ?? table.firstChild!.maybeChild(x))?.attrs;
      return (y === 0 ? header! : cell!).create(attrs, paragraph!.create(null, content));
    });
    return row ? row.copy(Fragment.from(cells)) : rowType!.create(null, cells);
  });
  const { tr } = state;
  changeBlock(tr, tableStart - 1, table, table.copy(Fragment.from(filled)));
  const changed = tr.doc.nodeAt(tableStart - 1)!;
  const last = TableMap.get(changed).positionAt(
    top + rows.length - 1,
    left + rows.at(-1)!.length - 1,
    changed,
  );
  const $end = tr.doc.resolve(tableStart + last + changed.nodeAt(last)!.nodeSize);
  return tr.setSelection(Selection.near($end, -1));
}

/** What spreadsheets write besides their cells: those of a row are parted by tabs, and those with lines are quoted. */
const CELL = /(\t|\r?\n|^)(?:"((?:[^"]|"")*)"(?=[\t\r\n]|$)|([^\t\r\n]*))/g;

/** The rows that stand in a text with tabs. */
export function rowsOfText(text: string, schema: Schema): Node[] {
  const { nodes } = schema;
  const rows: Node[][] = [];
  for (const [, before, quoted, plain = ''] of text.trimEnd().matchAll(CELL)) {
    if (before !== '\t') rows.push([]);
    const lines = quoted?.replaceAll('""', '"').split(/\r?\n/) ?? [plain];
    const content = lines.flatMap((line, at) => [
      ...(at > 0 ? [nodes.hardbreak!.create()] : []),
      ...(line ? [schema.text(line)] : []),
    ]);
    rows.at(-1)!.push(nodes.table_cell!.create(null, nodes.paragraph!.create(null, content)));
  }
  return rows.map(cells => nodes.table_row!.create(null, cells));
}
