/** How other areas have an agent work, wait for the outcome or deal with the end, and cancel. */

export { resolveContextLimit } from '../llm/index.ts';
export {
  type AwaitedReply,
  type CancelAnswer,
  cancel,
  cancelAgent,
  endChats,
  isAgentBusy,
  send,
  sendAndWait,
} from './queue.ts';
export { type EndHandler, onTaskEnd, type TaskEnd } from './taskEnds.ts';
export type { TurnMessage } from './turnMessage.ts';
