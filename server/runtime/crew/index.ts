export { runConvergence } from './convergence.ts';
export { decide } from './decision.ts';
export { buildTranscript, NEWS, runDiscussion } from './discussion.ts';
export { isCancellation, isConfirmation, isRestIntent, isStop } from './intents.ts';
export { extractPlanBlock } from './planBlock.ts';
export { buildRoster, managerOf, memberName } from './roster.ts';
export { runSequential } from './sequential.ts';
export type * from './types.ts';
