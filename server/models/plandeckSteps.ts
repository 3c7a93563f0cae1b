import { broadcast } from '../events/sse.ts';
import type { Plandeck } from '../shared/records/plandecks.ts';
import { titleForUsers } from './appWorkflows.ts';
import { queryAll, runTransaction } from './db.ts';
import { updateStep } from './jobSteps.ts';

/** The steps of existing jobs that follow a card, each with the title of its job. */
export function findStepsOfPlandeck(plandeckId: string): { jobTitle: string }[] {
  const jobs = queryAll<{ id: string }>(
    `SELECT jobs.id FROM job_steps JOIN jobs ON jobs.id = job_steps.job_id
      WHERE job_steps.plandeck_id = ? ORDER BY jobs.created_at, jobs.rowid`,
    [plandeckId],
  );
  return jobs.map(({ id }) => ({ jobTitle: titleForUsers(id) }));
}

/** Steps show the name and the description of their card, and its agent works on them. */
export function _syncPlandeckToSteps({ id: plandeckId, name, description, agent }: Plandeck): void {
  try {
    runTransaction(() => {
      const steps = queryAll<{ id: string; job_id: string }>(
        'SELECT id, job_id FROM job_steps WHERE plandeck_id = ?',
        [plandeckId],
      );
      for (const { id, job_id: jobId } of steps) {
        updateStep(id, { title: name, description: description || '', agent: agent || '' });
        broadcast('step_updated', { stepId: id, jobId, plandeckId });
      }
    });
  } catch (error) {
    console.warn('[Plandeck] Failed to sync steps:', (error as Error).message);
  }
}
