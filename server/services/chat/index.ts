/** How other areas have an agent work, wait for the outcome or deal with the end, and cancel. */

export { resolveContextLimit } from '../llm/index.ts';
export { compactChat, summariseText } from './compact.ts';
export { endDeletedAgents } from './endDeleted.ts';
export { relayProgress, settleEnd } from './intake.ts';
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
export { reconcileChats } from './reconcile.ts';
export { findRecipient, keepMessage, type Recipient, sendUserMessage } from './sendUserMessage.ts';
export { runningRepliesOf } from './streaming/runningReplies.ts';
export { type EndHandler, onTaskEnd, type TaskEnd } from './taskEnds.ts';
export type { TurnMessage } from './turnMessage.ts';
export { INTERRUPTION } from './turnReport.ts';

// What crews give their members to work with, and how they tell of it.

export { noteDeleted } from './deletions.ts';
export { postProgress } from './progress.ts';
export { buildAgentSystemPrompt } from './prompt/personaPrompt.ts';
export { endRunning } from './streaming/runningReplies.ts';
export { clearTurnSegments, takeTurnSegments } from './streaming/turnSegments.ts';
export * as subagents from './subagentManager/index.ts';
export { runtimeOf } from './turn/runtimes.ts';
