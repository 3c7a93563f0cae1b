import { t } from '../../i18n/index.ts';
import { createJob, type JobFields } from '../../models/job.ts';
import { createStep } from '../../models/jobSteps.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { getPlandeck } from '../../storage/plandecks/index.ts';

/** Creates a job as the user describes it; one that is made from a card has that as its step. */
export function createJobOfUser(fields: JobFields & { id?: string | null; title: string }): { id: string } {
  const job = createJob(fields);
  const plandeckId = fields.plandeckId ?? fields.plandeck;
  if (plandeckId) addCard(job.id, plandeckId, fields.agent);
  return job;
}

/** Without its card the job is still there, for the user to go on with. */
function addCard(jobId: string, plandeckId: string, agent?: string | null): void {
  try {
    const card = getPlandeck(plandeckId);
    if (!card) return;
    createStep({
      jobId,
      stepType: 'plandeck',
      title: card.name || t('api.job.plandeckFallback'),
      description: card.description,
      agent: bare(card.agent || agent),
      plandeckId,
      nodeId: 'step-1',
    });
  } catch (error) {
    console.warn('[Workflow] A job could not be given its Plandeck:', (error as Error).message);
  }
}
