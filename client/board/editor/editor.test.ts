// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import type { Job } from '../../../server/shared/records/jobs.ts';
import { api } from '../../shared/api/index.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useOpenJob } from '../openJob.ts';
import { newStepDraft } from './draft.ts';
import { useJobEditor } from './editor.ts';

test('whoever leaves while a job is saved waits for that, and no step is made twice', async () => {
  setActivePinia(createPinia());
  const job = { id: 'job', title: 'Letter', type: 'one-time', scheduleDays: [], scheduleTimes: [] };
  vi.spyOn(api, 'getJobs').mockResolvedValue({ jobs: [job as unknown as Job] });
  vi.spyOn(api, 'getJobSteps').mockResolvedValue({ steps: [] });
  vi.spyOn(api, 'updateJob').mockResolvedValue({} as never);
  const made = Promise.withResolvers<{ id: string }>();
  const make = vi.spyOn(api, 'createJobStep').mockReturnValue(made.promise as never);
  const board = useBoardStore();
  board.agents = [{ id: 'CrewAI:ada', name: 'Ada' } as never];
  await board.fetchJobs();
  const editor = useJobEditor();
  await useOpenJob().open('job');
  await editor.edit(board.jobs[0]!);
  editor.draft!.steps.push({ ...newStepDraft('task'), title: 'Write', agent: 'CrewAI:ada' });

  const saves = [editor.save(), editor.save()];
  const leaving = editor.mayLeave();
  made.resolve({ id: 'step' });
  expect(await Promise.all([...saves, leaving])).toEqual([true, true, true]);
  expect(make).toHaveBeenCalledTimes(1);
});
