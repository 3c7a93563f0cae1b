// How other areas have agents work: hand over a message, wait for the outcome or register for the end, cancel.

export type { AwaitedReply, CancelAnswer } from './queue.ts';
export { cancel, cancelAgent, isAgentBusy, send, sendAndWait } from './queue.ts';
export { resolveAgentId } from './resolveAgent.ts';
export type { EndHandler, TaskEnd } from './taskEnds.ts';
export { onTaskEnd } from './taskEnds.ts';
export { resolveContextLimit } from './turn/model.ts';
export type { TurnMessage } from './turnMessage.ts';
