// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import type { Job, StepSummary } from '../../../server/shared/records/jobs.ts';
import { api } from '../../shared/api/index.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useOpenJob } from '../openJob.ts';
import { newStepDraft } from './draft.ts';
import { useJobEditor } from './editor.ts';

/** The editor with a new step in the form of a job. */
async function editJob(steps: object[] = []) {
  // A fresh Pinia for each call keeps a draft from an earlier one out of the editor.
  setActivePinia(createPinia());
  const job = { id: 'job', title: 'Letter', type: 'one-time', scheduleDays: [], scheduleTimes: [] };
  vi.spyOn(api, 'getJobs').mockResolvedValue({ jobs: [job as unknown as Job] });
  vi.spyOn(api, 'getJobSteps').mockResolvedValue({ steps: steps as StepSummary[] });
  vi.spyOn(api, 'updateJob').mockResolvedValue({} as never);
  const board = useBoardStore();
  board.agents = [{ id: 'CrewAI:ada', name: 'Ada' } as never];
  await board.fetchJobs();
  const editor = useJobEditor();
  // The job has to be open before it is edited: edit() drops its result when another job, or none,
  // is open.
  await useOpenJob().open('job');
  await editor.edit(board.jobs[0]!);
  // The step has a title and a known agent, so it passes the check. It has no stored part, so
  // saving creates it.
  editor.draft!.steps.push({ ...newStepDraft('task'), title: 'Write', agent: 'CrewAI:ada' });
  return editor;
}

test('whoever leaves while a job is saved waits for that, and no step is made twice', async () => {
  const editor = await editJob();
  // Left pending, this holds the first save in the middle of its work while the other calls
  // arrive.
  const made = Promise.withResolvers<{ id: string }>();
  const make = vi.spyOn(api, 'createJobStep').mockReturnValue(made.promise as never);

  const saves = [editor.save(), editor.save()];
  const leaving = editor.mayLeave();
  made.resolve({ id: 'step' });
  expect(await Promise.all([...saves, leaving])).toEqual([true, true, true]);
  // Both saves answered true, yet the step was created once, so the second call did not start a
  // save of its own.
  expect(make).toHaveBeenCalledTimes(1);
});

test('a save that fails halfway leaves nothing behind, and can be made again', async () => {
  const step = { description: null, agent: 'CrewAI:ada', stepType: 'task', plandeckId: null };
  const stored = ['a', 'b'].map((id, stepOrder) => ({ id, title: id, stepOrder, ...step }));
  const editor = await editJob(stored);
  // Only the two stored steps are renamed; the third is the new one from editJob.
  for (const draft of editor.draft!.steps.slice(0, 2)) draft.title += '!';
  // Taken after the edits, so that it can be compared with the draft after the failed save.
  const written = JSON.stringify(editor.draft);
  vi.spyOn(api, 'createJobStep').mockResolvedValue({ id: 'new' });
  const remove = vi.spyOn(api, 'deleteJobStep').mockResolvedValue({} as never);
  const update = vi.spyOn(api, 'updateJobStep').mockImplementation(async (_id, { title }) => {
    if (title === 'b!') throw new Error('full');
    return {} as never;
  });
  expect(await editor.save()).toBe(false);
  // The new step is created before these calls. Then a is updated, b fails, and a gets its old
  // title back. b needs no taking back, since its update never succeeded.
  expect(update.mock.calls).toEqual([
    ['a', { title: 'a!' }],
    ['b', { title: 'b!' }],
    ['a', { title: 'a' }],
  ]);
  // Taking back also removes the created step and gives the draft its former key again, without
  // which the comparison below would fail.
  expect(remove.mock.calls).toEqual([['new']]);
  expect(JSON.stringify(editor.draft)).toBe(written);
});

test('a change of the job alone leaves its steps as others have arranged them meanwhile', async () => {
  const step = { description: null, agent: 'CrewAI:ada', stepType: 'task', plandeckId: null };
  const named = (...ids: string[]) => ids.map((id, stepOrder) => ({ id, title: id, stepOrder, ...step }));
  // First a has been replaced by another step, then all three are gone. Neither matters, because
  // the user has changed no step and no review leads to a lost one.
  for (const now of [named('new', 'b', 'c'), named('other')]) {
    const editor = await editJob(named('a', 'b', 'c'));
    // Takes out the step that editJob added, which leaves just the stored ones.
    editor.draft!.steps.pop();
    editor.draft!.description = 'Weekly';
    // Replaced only after the edit has begun, so the form holds the old steps and the save finds
    // the new ones.
    vi.spyOn(api, 'getJobSteps').mockResolvedValue({ steps: now as unknown as StepSummary[] });
    // The reset drops calls counted earlier, which would otherwise make the check below fail.
    const update = vi.spyOn(api, 'updateJobStep').mockReset();
    expect(await editor.save()).toBe(true);
    expect(update).not.toHaveBeenCalled();
    expect(api.updateJob).toHaveBeenLastCalledWith('job', { description: 'Weekly' });
  }
});
