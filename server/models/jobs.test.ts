/*
 * Runs the models of jobs, steps, runs and app workflows together against a real database, which
 * is set up once for all tests. Rows of earlier tests remain, so each test creates its own jobs
 * and looks them up by id.
 */
import { beforeAll, expect, test } from 'vitest';
import {
  attach,
  cloneJobAsCopy,
  detachAll,
  resolveAppDataJobId,
  syncCopyFromSource,
} from './appWorkflows.ts';
import { initDb, queryAll, queryGet, queryRun } from './db.ts';
import { createJob, deleteJob, getJob, getVisibleJobs, updateJob } from './job.ts';
import {
  businessOutput,
  cancelExecution,
  completeExecution,
  createExecution,
  finalOutput,
  getExecution,
  getExecutionsForNode,
  updateExecutionContext,
} from './jobExecutions.ts';
import { archiveStepHistory, createStep, getStepsForJob, updateStep } from './jobSteps.ts';

beforeAll(() => initDb());

/**
 * The order counts, since arrays are compared item by item.
 */
const EVERY_DAY = [1, 2, 3, 4, 5, 6, 0];

// Each row gives the fields at creation, the later changes, and the days and times expected after
// them. Missing days mean the whole week at creation, where newSchedule turns them into null, but
// workdays when a stored job becomes recurring. An empty list of times is stored as '[]' and stays
// empty, while null brings back 09:00.
test.each([
  ['created without a schedule', {}, {}, EVERY_DAY, ['09:00']],
  ['created for no day in particular', { scheduleDays: [] }, {}, EVERY_DAY, ['09:00']],
  ['made recurring later', { type: 'one-time' }, { type: 'recurring' }, [1, 2, 3, 4, 5], ['09:00']],
  ['changed in its times alone', { scheduleDays: [2] }, { scheduleTimes: [] }, [2], []],
  ['set back', { scheduleDays: [2], scheduleTimes: ['10:00'] }, { scheduleTimes: null }, [2], ['09:00']],
])('the schedule of a recurring job %s', (_, fields, changes, scheduleDays, scheduleTimes) => {
  // The fields come last so that a row can replace the type, as the third one does.
  const { id } = createJob({ title: 'J', type: 'recurring', ...fields });
  expect(updateJob(id, changes)).toMatchObject({ scheduleType: 'daily', scheduleDays, scheduleTimes });
  // Leaving 'recurring' empties the columns themselves, so the old days don't return if the job
  // becomes recurring again.
  const once = { schedule_days: null, scheduleType: null, scheduleDays: [], scheduleTimes: [] };
  expect(updateJob(id, { type: 'one-time' })).toMatchObject(once);
});

test('lists leave out the inside of mini apps, and deleting an app deletes it all but its runs', () => {
  const { id: app } = createJob({ title: 'App', appMeta: { container: true } });
  const { id: copy } = createJob({ title: 'Copy' });
  const { id: job } = createJob({ title: 'Job', appMeta: { container: false } });
  // Damaged JSON reads as no app at all, so the job must stay in the list rather than make it
  // fail.
  queryRun('UPDATE jobs SET app_meta = ? WHERE id = ?', ['{damaged', job]);
  queryRun(`INSERT INTO app_workflows (app_job_id, workflow_job_id, alias) VALUES (?, ?, 'main')`, [
    app,
    copy,
  ]);
  createStep({ jobId: copy, title: 'S' });
  createExecution(copy);

  const visible = getVisibleJobs().map(({ id }) => id);
  // Made last, so it leads the list even if all three share one created_at: the higher rowid wins.
  expect(visible[0]).toBe(job);
  expect(visible).not.toContain(app);
  expect(visible).not.toContain(copy);

  // The copy goes with the app because its row in app_workflows names the app; its run stays
  // though its job is gone.
  deleteJob(app);
  expect([getJob(app), getJob(copy), getStepsForJob(copy)]).toEqual([null, null, []]);
  expect(queryAll('SELECT 1 FROM job_executions WHERE job_id = ?', [copy])).toHaveLength(1);
});

test('an app has workflows of its own, copied from jobs', () => {
  const { id: app } = createJob({ title: 'App' });
  const { id: source } = createJob({ title: 'Source', type: 'recurring', agent: 'ann' });
  const { id: stepId } = createStep({
    jobId: source,
    title: 'One',
    stepType: 'review',
    transitions: '{"fail":"1"}',
  });
  // Gives the source a finished step, so that the copy can be seen to start without its status and
  // output.
  updateStep(stepId, { status: 'completed', output: 'Done' });

  const copy = cloneJobAsCopy(getJob(source)!, getStepsForJob(source));
  attach(app, copy, 'main', source);
  // The source is recurring, yet its copy is not and so has no schedule of its own.
  expect(getJob(copy)).toMatchObject({ title: 'Source', type: 'one-time', agent: 'ann' });
  expect(getStepsForJob(copy)).toMatchObject([
    { title: 'One', stepType: 'review', transitions: '{"fail":"1"}', status: 'pending', output: null },
  ]);
  // A copy leads to its app, while a job that belongs to no app leads to itself.
  expect([resolveAppDataJobId(copy), resolveAppDataJobId(source)]).toEqual([app, source]);
  expect(() => attach(app, source, 'main')).toThrow();

  syncCopyFromSource(copy, [{ title: 'A' }, { title: 'B' }]);
  expect(getStepsForJob(copy).map(({ title }) => title)).toEqual(['A', 'B']);
  // Detaching answers the removed links and leaves the copied job in place.
  expect(detachAll(app)).toMatchObject([{ alias: 'main', workflow_job_id: copy, source_job_id: source }]);
  expect(getJob(copy)).not.toBeNull();
});

test('a step keeps its newest fifty runs', () => {
  const { id: jobId } = createJob({ title: 'J' });
  const { id } = createStep({ jobId, title: 'S' });
  // Nothing has been written yet, so this must not add an empty run.
  archiveStepHistory(id);
  expect(getStepsForJob(jobId)[0]).toMatchObject({ status: 'pending', history: [] });
  // Two runs more than a step keeps: runs 1 and 2 fall out, leaving 3 to 52.
  for (let run = 1; run <= 52; run++) {
    updateStep(id, { status: 'completed', output: `run ${run}` });
    archiveStepHistory(id);
  }
  const [step] = getStepsForJob(jobId);
  expect(step).toMatchObject({ status: 'pending', output: null });
  expect(step!.history).toHaveLength(50);
  expect(step!.history.at(-1)).toMatchObject({ output: 'run 52', status: 'completed' });
});

test('a run ends once, and its newest successor of the same second is the last one', () => {
  const { id: jobId } = createJob({ title: 'J' });
  // The empty output of the second step is passed over, so the first one supplies the final
  // output, cut before its marker line.
  const steps = [
    {
      id: 's1',
      title: 'One',
      status: 'completed',
      output: 'Report\n[WORKFLOW job-x]\nstatus: complete',
      agent: 'a',
    },
    { id: 's2', title: 'Two', status: 'skipped', output: '', agent: null },
  ];
  const { id } = createExecution(jobId, 'input', { nodeId: 'n1' });
  // The second call finds the run no longer 'running' and changes no row, so its empty list
  // doesn't replace the steps already saved.
  expect([cancelExecution(id, steps), completeExecution(id, [])]).toEqual([true, false]);
  updateExecutionContext(id, { executionError: 'E' });

  const execution = getExecution(id)!;
  expect(execution).toMatchObject({
    status: 'cancelled',
    closeout_status: null,
    context: { nodeId: 'n1', executionError: 'E' },
    stepsData: [{ stepId: 's1', agent: 'a' }, { stepId: 's2' }],
  });
  expect(finalOutput(execution)).toBe('Report');
  expect(getExecutionsForNode('n1')).toEqual([execution]);

  // Most likely begins within the same second as the first run, where only the rowid tells which
  // is newer.
  createExecution(jobId);
  expect(getJob(jobId)!.lastExecution).toMatchObject({ status: 'running' });
});

test('the newest run is found by the index, among any number', () => {
  // Repeats the condition and order that asJob uses for lastExecution; keep the two alike, or this
  // no longer tells how that query runs.
  const plan = queryGet(
    `EXPLAIN QUERY PLAN SELECT status FROM job_executions WHERE job_id = ?
      ORDER BY julianday(started_at) DESC, rowid DESC LIMIT 1`,
    ['x'],
  );
  expect(plan!.detail).toContain('USING INDEX idx_job_executions_job (job_id=?)');
});

// A marker may be indented but must begin its line, and WORKFLOW must be followed by a bracket or
// a space. Other text is only trimmed.
test.each([
  ['Done.\n  [WORKFLOW job-1 step-1]\nstatus: complete', 'Done.'],
  ['See [WORKFLOW job-1] there ', 'See [WORKFLOW job-1] there'],
  ['[WORKFLOW]', ''],
  ['[WORKFLOWS are fine]', '[WORKFLOWS are fine]'],
])('what %j says to people', (reply, output) => {
  expect(businessOutput(reply)).toBe(output);
});
