export { updatePlandeck, updatePlandeckMd } from './change.ts';
export { importPlandeck } from './import.ts';
export { deletePlandeck } from './remove.ts';
