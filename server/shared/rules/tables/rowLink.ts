export interface RowLink {
  tableId: string;
  rowId: string;
}

/** The address under which notices name a row of a business table; the page opens it. */
export const rowAddress = ({ tableId, rowId }: RowLink): string => `#row/${tableId}/${rowId}`;

export function readRowAddress(address: string): RowLink | null {
  const [, tableId, rowId] = /^#row\/([^/]+)\/([^/]+)$/.exec(address) ?? [];
  return tableId && rowId ? { tableId, rowId } : null;
}
