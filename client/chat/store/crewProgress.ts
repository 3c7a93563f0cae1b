/*
 * Turns the crew events of a run into changes to a chat session: system notes, replies that are
 * opened, moved, filled or closed, and the typing state. The composable takes its helpers for
 * sessions, replies and tasks and returns one handler, which switches on the event type and
 * changes the passed session in place. A step's completion looks for the reply opened earlier for
 * the same speaker, but can append one if there is none. The end of a run, good or bad, marks its
 * task as finished and closes its replies before the last note is written.
 */
import type { CrewStep, ProgressData, RelayedProgress } from '../../../server/shared/records/chat.ts';
import { isCutShort, isModelFault } from '../../../server/shared/rules/messages/replyEnd.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { explainFailure } from './failures.ts';
import { describeJob } from './notes.ts';
import type { Tasks } from './recentTasks.ts';
import type { ChatMessage, ChatSession } from './records.ts';
import { closeReplies, dropUnspoken, type Replies, type Speaker } from './replies.ts';
import type { Sessions } from './sessions.ts';

const TASK_LENGTH = 80;

type CrewEvent = Extract<RelayedProgress, { type: `crew_${string}` }>;

/** Tells in a crew's conversation what the crew does as a whole. */
export function useCrewProgress(
  { append, noteActivity }: Sessions,
  { findReply, openReply, appendReply, speakerName }: Replies,
  { finished }: Tasks,
) {
  const board = useBoardStore();

  // The `||` chain skips empty strings as well as missing values. Without a title, the description
  // "Collect prices\nUse three shops" gives "Collect prices"; a first line of 100 characters is
  // cut to 80.
  function namesOf(step: Partial<CrewStep>): { agent: string; task: string } {
    const firstLine = step.taskDescription?.split('\n')[0]?.slice(0, TASK_LENGTH);
    return {
      agent: speakerName({ taskId: null, agentId: null, ...step }) || 'Agent',
      task: step.stepTitle || firstLine || t('chat.systemMsg.untitledTask'),
    };
  }

  /** One speaks after the other: what a member says follows the note of its task, and nobody else is waited for. */
  function giveWord(session: ChatSession, speaker: Speaker): void {
    const reply = findReply(session, speaker);
    dropUnspoken(session, reply);
    if (!reply) return;
    // The note of the task may have been appended after the reply was opened, so [reply, note]
    // becomes [note, reply]. The new timestamp matches the new place.
    session.messages = [...session.messages.filter(message => message !== reply), reply];
    reply.timestamp = new Date().toISOString();
  }

  /** The page hears of a new job at the same time, and may not have read it yet. */
  async function noteJob(
    session: ChatSession,
    job: ProgressData['crew_job_created'],
    toldAt: string,
  ): Promise<void> {
    const { jobId, sourceJobId, stepsCount: count = 0, mode } = job;
    // A reused job is named after its source: with mode 'reuse', source 'a' and job 'b', the text
    // describes 'a' while the message still carries 'b' as its jobId.
    const id = (mode === 'reuse' && sourceJobId) || jobId;
    // A function, not a value, because the title is looked up again after the jobs have been
    // fetched.
    const findTitle = () => board.jobs.find(job => job.id === id)?.title;
    if (!findTitle()) await board.fetchJobs();
    const key = mode === 'reuse' ? 'jobReused' : 'jobCreated';
    const text = t(`chat.systemMsg.${key}`, { job: describeJob(id, findTitle()), count });
    append(session, { sender: 'system', text, jobId, toldAt });
    noteActivity(session);
  }

  return function followCrew(session: ChatSession, event: CrewEvent): void {
    const { taskId, type, data, timestamp: toldAt } = event;
    const note = (text: string, more: Partial<ChatMessage> = {}) =>
      append(session, { sender: 'system', text, toldAt, ...more });
    session.lastMessageTime = Date.now();
    switch (type) {
      case 'crew_started':
        session.isTyping = true;
        // A run that it interrupts may have been waiting for somebody.
        dropUnspoken(session);
        if (!data.silent) note(t('chat.systemMsg.crewStarted', { name: data.crewName || session.name }));
        return;
      case 'crew_orchestrating':
        session.isTyping = true;
        openReply(session, { taskId, toldAt, agentId: data.agentId, agentName: data.agentName });
        return;
      case 'crew_step_started':
        if (!data.silent) note(t('chat.systemMsg.taskStarted', namesOf(data)));
        giveWord(session, { taskId, ...data });
        return;
      case 'crew_step_completed': {
        const speaker = { taskId, toldAt, ...data };
        const reply = findReply(session, speaker);
        // Comes before the silent check, so that the reply of a silent step stops streaming too.
        if (reply) Object.assign(reply, { isStreaming: false, end: data.end, durationMs: data.durationMs });
        if (data.silent) return;
        // Whatever a member says in a discussion comes as a response of the manager.
        if (data.isManagerResponse && (data.output || isModelFault(data.end))) {
          // An answer without output gets here only after a model fault; otherwise it ends in one
          // of the plain notes below.
          fill(reply ?? appendReply(session, speaker, {}), data);
          noteActivity(session, { toldAt });
        } else if (isCutShort(data.end)) {
          const cause = data.end === 'cut-off' ? 'speechCutOff' : 'speechInterrupted';
          const task = data.stepTitle || t(`chat.systemMsg.${cause}`);
          // `task` must follow the spread to replace the name found there: an untitled step shows
          // the cause, not its description.
          note(t('chat.systemMsg.taskCutShort', { ...namesOf(data), task }));
        } else note(t('chat.systemMsg.taskCompleted', namesOf(data)));
        return;
      }
      case 'crew_step_failed': {
        const text = t('chat.systemMsg.taskFailed', namesOf(data));
        const { text: reason, action } = explainFailure(data.error, data);
        note(reason ? `${text}\n\n${reason}` : text, { action, isFailure: true });
        noteActivity(session, { toldAt });
        return;
      }
      case 'crew_completed':
      case 'crew_error':
        finished.add(taskId);
        closeReplies(session, { taskId });
        // Typing stays on while the session still has a request of its own pending.
        Object.assign(session, { isTyping: session.request !== null, taskId: null });
        if (type === 'crew_error') {
          const { text: error, action } = explainFailure(data.error || t('chat.errors.unknown'), data);
          note(t('chat.systemMsg.crewError', { error }), { action, isFailure: true });
        } else if (data.silent) return;
        else note(t('chat.systemMsg.crewCompleted'));
        noteActivity(session, { toldAt });
        return;
      case 'crew_job_created':
        // Not awaited, so the handler stays synchronous; events handled during a job fetch can
        // leave their notes before this one.
        void noteJob(session, data, toldAt);
        return;
    }
  };
}

/**
 * Missing output empties the text and an empty step list clears earlier steps, but thinking
 * already gathered stays unless new thinking arrives.
 */
function fill(reply: ChatMessage, { output = '', steps, thinking, end }: CrewStep): void {
  reply.end = end;
  reply.text = output;
  reply.steps = steps?.length ? steps : undefined;
  if (thinking) reply.thinking = thinking;
}
