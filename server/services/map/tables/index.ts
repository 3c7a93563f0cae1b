export { aggregate } from './aggregate.ts';
export { claimRows, isOvertaken, workersOf } from './claim.ts';
export { addField, countValues, deleteField, updateField } from './fields.ts';
export { withFileNames } from './fileNames.ts';
export { watchClaims } from './leftRows.ts';
export { createRow, deleteRow, listRows, readRows, transitionRow, updateRow, updateRows } from './rows.ts';
export { createTable, deleteTable, updateTable, updateTableSchema } from './tables.ts';
export { listTitles } from './titles.ts';
