import type {
  CompleteData,
  LiveProgress,
  ProgressData,
  SubagentProgress,
} from '../../../server/shared/records/chat.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useCrewProgress } from './crewProgress.ts';
import { explainFailure } from './failures.ts';
import type { History } from './history.ts';
import type { Tasks } from './recentTasks.ts';
import { type ChatMessage, type ChatSession, endTyping, isReply, textOf, wasToldBy } from './records.ts';
import { closeReplies, hasWords, type Replies, type Speaker } from './replies.ts';
import type { Sessions } from './sessions.ts';

/** What a task may still bring that the user has stopped: the rest of its words, and that it ended. */
const LAST_WORDS = new Set<LiveProgress['type']>([
  ...(['delta', 'thinking_delta', 'segments', 'complete', 'error', 'cancelled'] as const),
  ...(['crew_step_completed', 'crew_step_failed'] as const),
]);

const RUN_ENDS = new Set<LiveProgress['type']>(['crew_completed', 'crew_error', 'cancelled']);

type Broken = Extract<LiveProgress, { type: 'error' | 'cancelled' }>;

/**
 * Turns what agents report into replies. Each event of a stream carries all of it so far and replaces what is
 * there, so that a lost one is made good by the next.
 */
export function useProgress(sessions: Sessions, replies: Replies, history: History, tasks: Tasks) {
  const { append, noteActivity } = sessions;
  const { findReply, openReply } = replies;
  const followCrew = useCrewProgress(sessions, replies, tasks);

  function onProgress(event: LiveProgress): void {
    const session = sessionOf(event);
    if (!session) return;
    const { taskId, agentId, type } = event;
    if (type === 'complete' || type === 'error' || type === 'cancelled') endTyping(session, taskId);
    const jobId = 'workflowJobId' in event ? event.workflowJobId : null;
    const speaker = { taskId, agentId, jobId, toldAt: event.timestamp };
    if (tasks.finished.has(taskId)) return;
    // The history, read since, holds what came of it: what a crew reports is kept at once, but for the end of a job's step.
    const isInHistory = wasToldBy(session.historyUntil, event.timestamp);
    if (isInHistory && !(jobId && findReply(session, speaker))) {
      if (RUN_ENDS.has(type)) tasks.finished.add(taskId);
      return;
    }
    if (tasks.stopped.has(taskId) && !LAST_WORDS.has(type)) return;
    followQuestion(session, event);

    switch (event.type) {
      case 'delta':
        openReply(session, { ...speaker, agentName: event.data.agentName }).text = event.data.text ?? '';
        break;
      case 'segments': {
        const { segments, agentName } = event.data;
        if (!segments?.length && !findReply(session, speaker)) break;
        const reply = openReply(session, { ...speaker, agentName });
        reply.segments = segments ?? [];
        reply.text = textOf(segments) || reply.text;
        break;
      }
      case 'thinking_delta': {
        const reply = findReply(session, speaker);
        if (reply) reply.thinking = event.data.text;
        break;
      }
      case 'agent_status':
        followStatus(session, { ...speaker, agentId: event.data.agentId ?? agentId }, event.data.status);
        break;
      case 'subagent_progress':
        session.isTyping = true;
        followSubagent(openReply(session, speaker), event.data);
        break;
      case 'tool_started':
        session.isTyping = true;
        break;
      case 'tool_finished':
      case 'tool_error':
        break;
      case 'complete':
        complete(session, speaker, event.data);
        noteActivity(session, {
          isNews: !event.workflowJobId && !isForNode(session, taskId),
          toldAt: event.timestamp,
        });
        break;
      case 'error':
      case 'cancelled':
        tasks.finished.add(taskId);
        breakOff(session, speaker, event);
        if (event.type === 'error' && !isFailureTold(session, taskId)) {
          const { text: msg, action } = explainFailure(
            event.data.message || t('chat.errors.unknown'),
            event.data,
          );
          const text = t('chat.systemMsg.agentError', { msg });
          append(session, { sender: 'system', taskId: taskId ?? undefined, text, action, isFailure: true });
        }
        break;
      default:
        followCrew(session, event);
    }
  }

  /** A message that waits has its turn as soon as anything is heard of it, unless it is that it was given up. */
  function followQuestion(session: ChatSession, event: LiveProgress): void {
    const { taskId } = event;
    tasks.begun.add(taskId);
    const question = session.messages.findLast(
      message => taskId && message.sender === 'user' && message.taskId === taskId,
    );
    if (!question) return;
    const isSilent = event.type === 'cancelled' && !event.data.interrupted && !event.data.segments?.length;
    const isAnswered = session.messages.some(
      message => isReply(message) && message.taskId === taskId && hasWords(message),
    );
    question.state = isSilent && !event.data.response?.trim() && !isAnswered ? 'dropped' : undefined;
  }

  /** A crew's job has its members speak in the crew; otherwise they speak in their own chats, or to the page of an app. */
  function sessionOf({ crewId, agentId, appId }: LiveProgress): ChatSession | undefined {
    if (appId) return undefined;
    const isCrew = (session: ChatSession, id: string | null) =>
      session.type === 'crew' && id !== null && (session.crewId === id || session.id === id);
    const find = (id: string | null) => sessions.list.value.find(session => isCrew(session, id));
    return find(crewId) ?? sessions.sessionOfAgent(agentId) ?? find(agentId);
  }

  function followStatus(
    session: ChatSession,
    speaker: Speaker,
    status: ProgressData['agent_status']['status'],
  ): void {
    if (status === 'idle') {
      if (!session.taskId) endTyping(session);
      return;
    }
    const reply = status === 'busy' ? openReply(session, speaker) : findReply(session, speaker);
    if (status === 'compacting_done') {
      if (reply) reply.contextActivity = undefined;
      return;
    }
    session.isTyping = true;
    if (!reply || status === 'busy') return;
    reply.contextActivity = status === 'compacting_reviewing' ? 'reviewing' : 'compacting';
  }

  function complete(session: ChatSession, speaker: Speaker, data: CompleteData): void {
    const { response, steps, thinking, segments, durationMs, stepIndex, end } = data;
    // A crew that works through a list of tasks reports the end of each.
    if (stepIndex === undefined) tasks.finished.add(speaker.taskId);
    const reply = openReply(session, speaker);
    if (segments?.length) reply.segments = segments;
    reply.text = response || reply.text || textOf(reply.segments);
    reply.steps = steps?.length ? steps : undefined;
    if (thinking) reply.thinking = thinking;
    Object.assign(reply, { durationMs, end, isStreaming: false });
    if (session.type === 'p2p' && speaker.taskId) void history.readBack(reply);
  }

  /** What had been written stays, also when it was written before the page was opened. */
  function breakOff(session: ChatSession, speaker: Speaker, { type, data }: Broken): void {
    const { segments, durationMs } = data;
    // The run of a crew ends as a whole.
    const isCutOff = type === 'cancelled' && data.isCutOff;
    if (session.type === 'crew' && !speaker.jobId) {
      closeReplies(session, { taskId: speaker.taskId, end: isCutOff ? 'cut-off' : 'cancelled' });
      return;
    }
    const reply = segments?.length ? openReply(session, speaker) : findReply(session, speaker);
    if (!reply) return;
    if (segments?.length) reply.segments = segments;
    Object.assign(reply, { isStreaming: false, durationMs });
    reply.end = isCutOff ? 'cut-off' : type === 'cancelled' && data.interrupted ? 'interrupted' : type;
    if (hasWords(reply)) return;
    session.messages = session.messages.filter(message => message !== reply);
  }

  return onProgress;
}

/** The history may have told already why a turn has failed. */
const isFailureTold = ({ messages }: ChatSession, taskId: string | null): boolean =>
  messages.some(message => taskId && message.isFailure && message.taskId === taskId);

/** Whether an agent works for a node of the business map, which shows what comes of it. */
const isForNode = ({ messages }: ChatSession, taskId: string | null): boolean =>
  messages.some(message => message.nodeId && message.taskId === taskId);

function followSubagent(reply: ChatMessage, progress: SubagentProgress): void {
  const { id, status, count } = progress;
  const running = new Map(reply.subagents);
  if (status === 'joined') running.clear();
  else if (status === 'running') running.set(id, progress);
  else running.delete(id);
  reply.subagents = running;
  if (status === 'waiting') reply.awaitedSubagents = count ?? 0;
  if (status === 'running' || status === 'joined') reply.awaitedSubagents = undefined;
}
