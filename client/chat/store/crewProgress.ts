import type { CrewStep, RelayedProgress } from '../../../server/shared/records/chat.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { FinishedTasks } from './finishedTasks.ts';
import type { ChatMessage, ChatSession } from './records.ts';
import { closeReplies, type Replies } from './replies.ts';
import type { Sessions } from './sessions.ts';

const TASK_LENGTH = 80;

type CrewEvent = Extract<RelayedProgress, { type: `crew_${string}` }>;

/** Tells in a crew's conversation what the crew does as a whole. */
export function useCrewProgress(
  { append, noteActivity }: Sessions,
  { findReply, openReply, appendReply }: Replies,
  finishedTasks: FinishedTasks,
) {
  const note = (session: ChatSession, text: string, more: Partial<ChatMessage> = {}) =>
    append(session, { sender: 'system', text, ...more });

  function speak(session: ChatSession, taskId: string | null, step: CrewStep): void {
    const speaker = { taskId, agentId: step.agentId, agentName: step.agentName };
    const reply = findReply(session, speaker) ?? appendReply(session, speaker, {});
    reply.text = step.output ?? '';
    reply.steps = step.steps?.length ? step.steps : undefined;
    if (step.thinking) reply.thinking = step.thinking;
    reply.isStreaming = false;
  }

  return function followCrew(session: ChatSession, event: CrewEvent): void {
    const { taskId, type, data } = event;
    session.lastMessageTime = Date.now();
    switch (type) {
      case 'crew_started':
        session.isTyping = true;
        if (!data.silent)
          note(session, t('chat.systemMsg.crewStarted', { name: data.crewName || session.name }));
        return;
      case 'crew_orchestrating':
        session.isTyping = true;
        openReply(session, { taskId, agentId: data.agentId, agentName: data.agentName });
        return;
      case 'crew_step_started':
        if (!data.silent) note(session, t('chat.systemMsg.taskStarted', namesOf(data)));
        return;
      case 'crew_step_completed':
        // Whatever a member says in a discussion comes as a response of the manager.
        if (data.isManagerResponse && data.output) {
          speak(session, taskId, data);
          noteActivity(session);
        } else note(session, t('chat.systemMsg.taskCompleted', namesOf(data)));
        return;
      case 'crew_step_failed': {
        const text = t('chat.systemMsg.taskFailed', namesOf(data));
        note(session, data.error ? `${text}\n\n${data.error}` : text);
        noteActivity(session);
        return;
      }
      case 'crew_completed':
      case 'crew_error':
        finishedTasks.add(taskId);
        closeReplies(session, taskId);
        Object.assign(session, { isTyping: session.request !== null, taskId: null });
        if (type === 'crew_error') {
          note(session, t('chat.systemMsg.crewError', { error: data.error || t('chat.errors.unknown') }));
        } else if (data.silent) return;
        else note(session, t('chat.systemMsg.crewCompleted'));
        noteActivity(session);
        return;
      case 'crew_job_created': {
        const { jobId, sourceJobId, stepsCount: count = 0, mode } = data;
        const isReused = mode === 'reuse' && sourceJobId;
        const text = isReused
          ? t('chat.systemMsg.jobReused', { id: sourceJobId, count })
          : t('chat.systemMsg.jobCreated', { id: jobId, count });
        note(session, text, { jobId });
        noteActivity(session);
        return;
      }
    }
  };
}

function namesOf(step: Partial<CrewStep>): { agent: string; task: string } {
  const firstLine = step.taskDescription?.split('\n')[0]?.slice(0, TASK_LENGTH);
  return {
    agent: step.agentName || step.agentId || 'Agent',
    task: step.stepTitle || firstLine || t('chat.systemMsg.untitledTask'),
  };
}
