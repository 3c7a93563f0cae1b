/*
 * Turns progress events of a crew into the text that its history keeps, or null for types that
 * leave none. The type of an event picks the message, and small helpers fill in names, reasons and
 * counts from its data. The lines about jobs also look up a stored title.
 */
import { t } from '../../i18n/index.ts';
import { getJob } from '../../models/job.ts';
import { inUsersWords } from '../../runtime/llm/index.ts';
import type { AgentProgressEvent, CrewFailure, CrewStep, ProgressData } from '../../shared/records/chat.ts';
import { isCutShort } from '../../shared/rules/messages/replyEnd.ts';

const TASK_NAME_LENGTH = 80;

/** The line that a crew's history keeps of an event; null for events that leave none. */
export function describeCrewEvent(event: AgentProgressEvent): string | null {
  const { type, data } = event;
  switch (type) {
    case 'crew_started':
      return t('crew.started', { name: data.crewName || '' });
    case 'crew_step_started':
      return t('crew.stepStarted', { agent: agentName(event, data), task: taskName(data) });
    case 'crew_step_completed':
      // This comes before the check for a cut, so a manager's answer stands as it is, even if it
      // was cut short. Without output, the usual lines apply.
      if (data.isManagerResponse && data.output) return data.output;
      if (isCutShort(data.end)) {
        const cause = data.end === 'cut-off' ? 'speechCutOff' : 'speechInterrupted';
        // The cause is told only where the step has no title.
        const task = data.stepTitle || t(`crew.${cause}`);
        return t('crew.cutShort', { agent: agentName(event, data), task });
      }
      return t('crew.stepCompleted', { agent: agentName(event, data), task: taskName(data) });
    case 'crew_step_failed':
      return t('crew.stepFailed', { agent: agentName(event, data), error: reasonOf(data) });
    case 'crew_completed':
      return t('crew.completed');
    case 'crew_error':
      return t('crew.error', { error: reasonOf(data) || t('crew.unknownError') });
    case 'crew_job_created':
      return describeNewJob(data);
    default:
      return null;
  }
}

const reasonOf = ({ error: message, code }: CrewFailure) => inUsersWords({ message, code });

function agentName(event: AgentProgressEvent, { agentId, agentName: name }: Partial<CrewStep>): string {
  return name || agentId || event.agentId || 'Agent';
}

function taskName({ stepTitle, taskDescription }: CrewStep): string {
  // "Sum up\nthe mail" gives "Sum up". A description that begins with a line break gives an empty
  // line, and the step counts as unnamed.
  const firstLine = taskDescription?.split('\n')[0]?.slice(0, TASK_NAME_LENGTH);
  return stepTitle || firstLine || t('crew.unnamedTask');
}

function describeNewJob({ mode, jobId, sourceJobId, stepsCount }: ProgressData['crew_job_created']): string {
  const count = stepsCount || 0;
  if (mode === 'reuse' && sourceJobId) {
    const name = getJob(sourceJobId)?.title || sourceJobId;
    return t('crew.jobReused', { name, id: sourceJobId, count });
  }
  // A job without a title goes by its id; without an id nothing is looked up, and name and suffix
  // stay empty.
  const name = (jobId && getJob(jobId)?.title) || jobId || '';
  const idSuffix = jobId ? t('crew.jobIdSuffix', { id: jobId }) : '';
  return t('crew.jobCreated', { name, idSuffix, count });
}
