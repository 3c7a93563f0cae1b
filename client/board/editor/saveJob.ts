import type { Job } from '../../../server/shared/records/jobs.ts';
import { api, isMissing } from '../../shared/api/index.ts';
import type { StepFields } from '../../shared/api/jobs.ts';
import { changesOf } from '../../shared/editing/changes.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { type JobDraft, jobFields, leadsAsStored, type StepDraft, stepFields } from './draft.ts';

type TakeBack = () => Promise<unknown>;

interface Gone {
  /** The ids of the steps that the user has taken out of the form. */
  removed: string[];
  /** Steps of the form that others have deleted. They keep their place in it, so that no other one moves. */
  lost: StepDraft[];
}

/**
 * Stores what is new in the form of a job. What fails halfway is taken back, as the job would run with it, and can be
 * saved again.
 */
export async function saveJob(job: Job, draft: JobDraft, { removed, lost }: Gone): Promise<void> {
  let done: TakeBack[] = [];
  let isPartlyStored = false;
  try {
    // New steps come first, so that reviews can name them.
    for (const [at, step] of draft.steps.entries()) {
      if (!step.stored) done.push(await addStep(job.id, draft, step, at));
    }
    for (const [at, step] of draft.steps.entries()) {
      const takeBack = lost.includes(step) ? undefined : await changeStep(draft, step, at);
      if (takeBack) done.push(takeBack);
    }
    for (const id of removed) {
      await removeStep(id);
      // It can't be brought back, and the other steps may have led to it.
      done = [];
      isPartlyStored = true;
    }
    await useBoardStore().updateJob(job.id, changesOf(jobFields(draft), job));
  } catch (error) {
    for (const takeBack of done.toReversed()) {
      await takeBack().catch(() => {
        isPartlyStored = true;
      });
    }
    if (!isPartlyStored) throw error;
    throw new Error(`${(error as Error).message}\n${t('board.toast.partlyStored')}`, { cause: error });
  }
}

async function addStep(jobId: string, draft: JobDraft, step: StepDraft, at: number): Promise<TakeBack> {
  const { transitions, ...fields } = stepFields(step, at);
  const { key } = step;
  const { id } = await api.createJobStep(jobId, fields);
  rename(draft, key, id);
  step.stored = { id, ...fields };
  return async () => {
    await api.deleteJobStep(id);
    rename(draft, id, key);
    delete step.stored;
  };
}

function rename({ steps }: JobDraft, from: string, to: string): void {
  for (const step of steps) {
    for (const name of ['key', 'pass', 'fail'] as const) if (step[name] === from) step[name] = to;
  }
}

/** Answers nothing when there is nothing to change. */
async function changeStep(draft: JobDraft, step: StepDraft, at: number): Promise<TakeBack | undefined> {
  const { transitions, ...fields } = stepFields(step, at);
  const ways = leadsAsStored(step, draft.steps) ? {} : { transitions };
  const stored = step.stored!;
  const changes = changesOf({ ...fields, ...ways }, stored);
  const names = Object.keys(changes) as (keyof typeof changes)[];
  if (names.length === 0) return;
  await api.updateJobStep(step.key, changes);
  const before = Object.fromEntries(
    names.map(name => [name, stored[name] ?? (name === 'transitions' ? null : '')]),
  );
  return () => api.updateJobStep(stored.id, before as StepFields);
}

async function removeStep(id: string): Promise<void> {
  try {
    await api.deleteJobStep(id);
  } catch (error) {
    // Somebody else was faster.
    if (!isMissing(error)) throw error;
  }
}
