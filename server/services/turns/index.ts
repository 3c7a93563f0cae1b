/** How other areas have an agent work, wait for the outcome or deal with the end, and cancel. */

export { endDeletedAgents } from './endDeleted.ts';
export { relayProgress, settleEnd } from './intake.ts';
export {
  type CancelAnswer,
  cancel,
  cancelAgent,
  endChats,
  isAgentBusy,
  lineUp,
  send,
  sendAndWait,
  sendFromAgent,
  workingSince,
} from './queue.ts';
export { isUnderWay } from './streaming/runningReplies.ts';
export { type EndHandler, onTaskEnd, type TaskEnd } from './taskEnds.ts';
export { isWork, type TurnMessage } from './turnMessage.ts';
export { CANCELLED_MESSAGE, INTERRUPTION, PROGRAM_END } from './turnReport.ts';

// What the agent remembers of its chat with the user.

export { isForNobody } from './deletions.ts';
export { beginAnew, runningRepliesOf, storeCutReplies } from './streaming/runningReplies.ts';
export { nameUploads } from './turn/nameUploads.ts';
export { prepareChat } from './turn/talk.ts';
export { userEvent } from './turn/userEvent.ts';

// What crews give their members to work with, and how they tell of it.

export { noteDeleted } from './deletions.ts';
export { postProgress } from './progress.ts';
export { buildAgentSystemPrompt } from './prompt/personaPrompt.ts';
export { endRunning } from './streaming/runningReplies.ts';
export { clearTurnSegments, takeTurnSegments } from './streaming/turnSegments.ts';
export * as subagents from './subagentManager/index.ts';
export { runtimeOf } from './turn/runtimes.ts';
