import { broadcast } from '../../events/sse.ts';
import { titleForUsers } from '../../models/appWorkflows.ts';
import { runTransaction } from '../../models/db.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import { addMessage, crewAddress, type NewMessage } from '../../models/messageLog.ts';
import type {
  AgentProgressEvent,
  CompleteData,
  CrewFailure,
  CrewStep,
  MessageDetails,
  RelayedProgress,
} from '../../shared/records/chat.ts';
import { isModelFault } from '../../shared/rules/messages/replyEnd.ts';
import { appsOfTasks } from './appChats.ts';
import { describeCrewEvent } from './crewNotices.ts';
import { crewOfJob } from './crewOf.ts';
import { isForNobody } from './deletions.ts';
import { beginAnew, endRunning, turnStarts } from './streaming/runningReplies.ts';
import { isTaskEnd, keepsReply, type TaskEnd } from './taskEnds.ts';

/** Shows the clients what a turn reports, and keeps what belongs into the history of a crew. */
export function relayProgress(event: AgentProgressEvent): void {
  const { taskId = null, agentId = null, type, data, jobId = null } = event;
  const timestamp = new Date().toISOString();
  if (taskId && type === 'agent_status') {
    if (data.status === 'busy') turnStarts.set(taskId, timestamp);
    if (data.status === 'idle') turnStarts.delete(taskId);
  }
  const crewId = crewOf(event);
  const appId = appsOfTasks.get(taskId ?? '');
  // The page of an app still waits for the end.
  const isAwaited = appId !== undefined && isTaskEnd(event);
  if (isForNobody(agentId, crewId) && !isAwaited) return;
  const progress = { taskId, agentId, type, data, timestamp, workflowJobId: jobId, crewId, appId };
  broadcast('agent_progress', progress as RelayedProgress);
  if (type === 'agent_status') {
    broadcast('agent_status', { agentId, status: data.status ?? 'idle', timestamp });
  }
  if (type.startsWith('crew_') && agentId) storeCrewEvent(event, agentId, crewId);
  // Below the note that it has begun.
  if (type === 'crew_step_started' && taskId) beginAnew(taskId, data.agentId);
}

/**
 * Follows the end of a turn: whoever started it deals with it, and then its reply is stored. Readers find that by the
 * task id a moment after the live event.
 */
export async function settleEnd(event: AgentProgressEvent): Promise<void> {
  if (!isTaskEnd(event)) return;
  const { taskId, agentId } = event;
  const startedAt = turnStarts.get(taskId ?? '');
  const answer = keepsReply(event);
  // Without a wait, replies and notices stand in the history in the order in which they were told.
  const reply = answer === true || (await answer) ? describeReply(event, startedAt) : null;
  keepTrying(() =>
    runTransaction(() => {
      if (taskId) endRunning(taskId, agentId);
      if (reply && !isForNobody(agentId, crewOf(event))) addMessage(reply);
    }),
  );
}

function describeReply(event: TaskEnd, startedAt: string | undefined): NewMessage | null {
  const content = replyOf(event);
  if (content === null) return null;
  const { taskId, agentId, jobId } = event;
  const crewId = crewOf(event);
  const jobTitle = jobId ? titleForUsers(jobId) : undefined;
  const { steps, thinking, segments, durationMs } = event.data as Partial<CompleteData>;
  return {
    type: 'chat',
    from: agentId,
    to: crewId ? crewAddress(crewId) : 'dashboard',
    content,
    taskId,
    jobId,
    crewId,
    steps,
    thinking,
    segments,
    durationMs,
    timestamp: new Date().toISOString(),
    details: { startedAt, jobTitle, ...endOf(event) },
  };
}

/** Whether the reply is finished, and why it is not. */
function endOf({ type, data }: TaskEnd): Pick<MessageDetails, 'end' | 'failure'> {
  if (type === 'complete') return { end: data.end };
  if (type === 'cancelled') {
    if (data.isCutOff) return { end: 'cut-off' };
    return { end: data.interrupted ? 'interrupted' : 'cancelled' };
  }
  const { code, details } = data;
  return { end: type, ...(code && { failure: { code, details } }) };
}

/** What a finished turn leaves in the chat; null when it leaves nothing. */
function replyOf({ type, data }: TaskEnd): string | null {
  switch (type) {
    case 'complete':
      return data.response ?? '';
    case 'error':
      return data.message ?? 'Unknown error';
    case 'cancelled': {
      const hasContent = data.response?.trim() || data.segments?.length;
      return hasContent ? (data.response ?? '') : null;
    }
  }
}

/** A member that also works for a crew talks to the user in its own chat: only the event itself names a crew. */
function crewOf({ agentId, jobId, data }: AgentProgressEvent): string | null {
  const owner = crewOfJob(jobId);
  if (owner) return owner;
  if (String(agentId).startsWith('crew-')) return agentId;
  return (data as { crewId?: string }).crewId || null;
}

function storeCrewEvent(event: AgentProgressEvent, agentId: string, crewId: string | null): void {
  const { type, taskId, data } = event;
  const message = describeCrewNews(event, agentId, crewId);
  keepTrying(() =>
    runTransaction(() => {
      if (type === 'crew_step_completed' && taskId) endRunning(taskId, data.agentId);
      if (message) addMessage(message);
    }),
  );
}

/** What the chat of a crew shows of an event; null for nothing. */
function describeCrewNews(
  event: AgentProgressEvent,
  agentId: string,
  crewId: string | null,
): NewMessage | null {
  const data = event.data as Partial<CrewStep & CrewFailure>;
  const { code, end, output } = data;
  const isSpeech =
    event.type === 'crew_step_completed' && data.isManagerResponse && (output || isModelFault(end));
  const content = isSpeech ? (output ?? '') : describeCrewEvent(event);
  if (data.silent || content === null) return null;
  return {
    type: event.type,
    from: (isSpeech && (data.agentId || data.agentName)) || 'system',
    to: crewAddress(agentId),
    content,
    crewId,
    taskId: isSpeech ? event.taskId : null,
    steps: data.steps,
    thinking: data.thinking,
    durationMs: data.durationMs,
    timestamp: new Date().toISOString(),
    details: { end, ...(code && { failure: { code, details: data.details } }) },
  };
}
