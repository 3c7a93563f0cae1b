/** How other areas have an agent work, wait for the outcome or deal with the end, and cancel. */

export { resolveContextLimit } from '../llm/index.ts';
export { summariseText } from './compact.ts';
export { postProgress } from './progress.ts';
export {
  type AwaitedReply,
  type CancelAnswer,
  cancel,
  cancelAgent,
  endChats,
  isAgentBusy,
  send,
  sendAndWait,
  workingSince,
} from './queue.ts';
export { type EndHandler, onTaskEnd, type TaskEnd } from './taskEnds.ts';
export type { TurnMessage } from './turnMessage.ts';
