import { ChartColumn, Images, SquareKanban, Table2 } from '@lucide/vue';

/** How the rows of a table can be looked at. */
export const VIEWS = [
  { value: 'grid', icon: Table2, label: 'table.viewGrid' },
  { value: 'board', icon: SquareKanban, label: 'table.viewBoard' },
  { value: 'gallery', icon: Images, label: 'table.viewGallery' },
  { value: 'chart', icon: ChartColumn, label: 'table.viewChart' },
] as const;

export type ViewName = (typeof VIEWS)[number]['value'];

const entryOf = (tableId: string) => `vnx-table-view:${tableId}`;

/** The view in which the user has left a table. */
export function recallView(tableId: string): ViewName {
  const stored = localStorage.getItem(entryOf(tableId));
  return VIEWS.find(({ value }) => value === stored)?.value ?? 'grid';
}

export function rememberView(tableId: string, view: ViewName): void {
  localStorage.setItem(entryOf(tableId), view);
}
