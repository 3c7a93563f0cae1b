export { aggregate, listRows, listTitles } from './find.ts';
export { getRow, readRows, readSharedRows } from './rows.ts';
export { getTable, listTables } from './tables.ts';
export { createRow, deleteRow, transitionRow, updateRow, updateRows } from './write.ts';
