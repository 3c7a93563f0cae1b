/** What is known of an app that is to be handed on, and whether it still holds. */
export { contentRevision, manifestOf } from './content.ts';
export { latest } from './latest.ts';
export { invalidate, lossesOf, storeResult } from './record.ts';
export { checkStatically } from './staticCheck.ts';
