import type { StepType, Transitions } from '../../../server/shared/records/jobs.ts';
import { api, isMissing } from '../api/index.ts';
import type { JobFields } from '../api/jobs.ts';
import { sseBus } from '../live/liveEvents.ts';

/** A step that the backend hasn't seen yet. */
export interface NewStep {
  title: string;
  description?: string;
  agent?: string;
  stepType?: StepType;
  plandeckId?: string;
  /** Names the step for the reviews of the same job. */
  key?: string;
  /** The keys of the steps that follow a review. */
  targets?: Transitions;
}

/** Makes a job with all its steps, or leaves nothing behind; answers its id. */
export async function makeWholeJob(fields: JobFields, steps: NewStep[]): Promise<string> {
  // Named here, so that it can be taken back even if the answer gets lost.
  const id = crypto.randomUUID();
  const { type, scheduleType, scheduleDays, scheduleTimes, ...others } = fields;
  try {
    await api.createJob({ ...others, id });
    await addSteps(id, steps);
    // Its hour may come any moment.
    if (type === 'recurring') await api.updateJob(id, { type, scheduleType, scheduleDays, scheduleTimes });
    return id;
  } catch (error) {
    await takeBack(id);
    throw error;
  }
}

async function addSteps(jobId: string, steps: NewStep[]): Promise<void> {
  const ids = new Map<string, string>();
  for (const [stepOrder, { key, targets, ...step }] of steps.entries()) {
    const { id } = await api.createJobStep(jobId, { ...step, stepOrder });
    ids.set(key ?? id, id);
  }
  for (const { key = '', targets } of steps) {
    if (!targets) continue;
    const known = Object.entries(targets).map(([verdict, target]) => [verdict, ids.get(target) ?? target]);
    await api.updateJobStep(ids.get(key)!, { transitions: JSON.stringify(Object.fromEntries(known)) });
  }
}

/** While the backend is away, half a job waits for its return. */
async function takeBack(jobId: string): Promise<void> {
  try {
    await api.deleteJob(jobId);
  } catch (error) {
    if (isMissing(error)) return;
    const tryAgain = () => {
      sseBus.offReconnected(tryAgain);
      void takeBack(jobId);
    };
    sseBus.onReconnected(tryAgain);
  }
}
