/*
 * Cancels, one after another, the running jobs whose newest run belongs to a crew, and returns
 * their titles, or the id where a job has none.
 */
import { titleForUsers } from '../../models/appWorkflows.ts';
import { getRunningStates } from '../../models/workflowState.ts';
import { cancelJob } from './cancel.ts';
import { crewOfRun } from './crewOfRun.ts';

/** Stops what runs for a crew, and answers the titles. */
export async function stopJobsOfCrew(crewId: string): Promise<string[]> {
  const jobIds = getRunningStates()
    .map(({ job_id: jobId }) => jobId)
    .filter(jobId => crewOfRun(jobId) === crewId);
  for (const jobId of jobIds) {
    const answer = await cancelJob(jobId);
    // Jobs cancelled before the failing one stay cancelled.
    if (!answer.success) throw new Error(answer.error);
  }
  return jobIds.map(jobId => titleForUsers(jobId) || jobId);
}
