export { deliverThrough, start } from './background.ts';
export { join, wait } from './join.ts';
export { cancelParent } from './records.ts';
export { runSync } from './runSync.ts';
