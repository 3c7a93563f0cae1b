/*
 * Checks that a stopped run keeps its step while the steps of its job are added, moved or deleted.
 * stopAt builds a job with one step for each letter and stops its run at one of them; a test then
 * changes the list and compares what place reads back. The last two tests change the tables
 * directly and expect initDb to bring the places in order. All share one database, but each run
 * has a job of its own.
 */
import Database from 'better-sqlite3';
import { beforeAll, expect, test } from 'vitest';
import { DB_FILE } from '../config.ts';
import { initDb, queryGet, queryRun } from './db.ts';
import { createJob } from './job.ts';
import { cancelExecution, createExecution } from './jobExecutions.ts';
import {
  createStep,
  deleteStep,
  deleteStepsForJob,
  getStepsForJob,
  reorderSteps,
  updateStep,
} from './jobSteps.ts';
import { beginWorkflowState, cancelWorkflowState, getWorkflowState } from './workflowState.ts';

beforeAll(() => initDb());

/** A job whose steps are called by letters, and whose run was stopped at one of them. */
function stopAt(title: string, titles: string) {
  const { id: jobId } = createJob({ title: 'J' });
  const ids: Record<string, string> = {};
  const add = (name: string, stepOrder: number) => {
    ids[name] = createStep({ jobId, title: name, stepOrder }).id;
  };
  // forEach hands over the index as well, so the letters get the orders 0, 1, 2 and so on.
  [...titles].forEach(add);
  const { id: runId } = createExecution(jobId);
  beginWorkflowState(jobId, runId, titles.indexOf(title) + 1);
  // The steps are handed over while all of them still exist; keepPlace later consults the run's
  // stepsData to tell what came before a deleted step.
  cancelExecution(runId, getStepsForJob(jobId));
  cancelWorkflowState(jobId);
  /** As the form and the tool of agents store a list: what stays and what is new in its order, and then what goes. */
  const replaceBy = (wanted: string) => {
    const gone = getStepsForJob(jobId).filter(step => !wanted.includes(step.title));
    [...wanted].forEach(
      (name, at) => void (ids[name] ? updateStep(ids[name], { stepOrder: at }) : add(name, at)),
    );
    // With 'MNABD', A has taken order 2 and B order 3 while C still has 2, so B already sorts
    // behind C when C goes. Just the run's record tells that B came first, which makes D the next
    // step.
    for (const step of gone) deleteStep(step.id);
  };
  const place = () => {
    const steps = getStepsForJob(jobId).map(step => step.title);
    const position = getWorkflowState(jobId)!.current_step;
    // Positions count from 1. Behind the last step there is no title, so the bare number comes
    // back: 3 for 'AB'.
    return [steps.join(''), steps[position - 1] ?? position];
  };
  return { jobId, ids, add, replaceBy, place };
}

type Stopped = ReturnType<typeof stopAt>;

test.each<[string, (run: Stopped) => void, string, string | number]>([
  ['one before it is deleted', ({ ids }) => deleteStep(ids.A!), 'BCD', 'C'],
  ['one is added in front', ({ add }) => add('N', -1), 'NABCD', 'C'],
  [
    'all are moved',
    ({ jobId, ids }) =>
      reorderSteps(
        jobId,
        [...'DCBA'].map(name => ids[name]!),
      ),
    'DCBA',
    'C',
  ],
  ['it is deleted', ({ ids }) => deleteStep(ids.C!), 'ABD', 'D'],
  [
    'it is deleted behind a new one',
    ({ replaceBy, ids }) => {
      // N is missing from the run's record, so its place in the current list decides: it stands
      // before C, and the run goes on to D instead of N.
      replaceBy('ABNCD');
      deleteStep(ids.C!);
    },
    'ABND',
    'D',
  ],
  ['the list leaves out those before it', run => run.replaceBy('CD'), 'CD', 'C'],
  ['the list leaves it out, too', run => run.replaceBy('BD'), 'BD', 'D'],
  ['the list has another one instead', run => run.replaceBy('ABND'), 'ABND', 'N'],
  ['the list has new ones in front, and leaves it out', run => run.replaceBy('MNABD'), 'MNABD', 'D'],
  ['nothing is left behind it', run => run.replaceBy('AB'), 'AB', 3],
  [
    'one comes later where nothing was left',
    run => {
      run.replaceBy('AB');
      // The run stands behind B, at 3. M in front must push it to 4, or N would not be the step it
      // finds there.
      run.add('M', -1);
      run.add('N', 9);
    },
    'MABN',
    'N',
  ],
  [
    'all are replaced',
    ({ jobId, add }) => {
      // An empty list puts the run at 1, where X then arrives.
      deleteStepsForJob(jobId);
      add('X', 0);
      add('Y', 1);
    },
    'XY',
    'X',
  ],
])('a stopped run keeps its place when %s', (_, change, steps, at) => {
  const run = stopAt('C', 'ABCD');
  change(run);
  expect(run.place()).toEqual([steps, at]);
});

test('finds the places of runs again whose steps were changed in an earlier version', () => {
  const runs = ['CD', 'ABD', 'AB'].map(left => {
    const run = stopAt('C', 'ABCD');
    for (const [name, id] of Object.entries(run.ids)) {
      // Deleting by SQL goes past deleteStep, so the stored place isn't adjusted.
      if (!left.includes(name)) queryRun('DELETE FROM job_steps WHERE id = ?', [id]);
    }
    return run;
  });
  const old = new Database(DB_FILE);
  old.exec('ALTER TABLE workflow_state DROP COLUMN step_id');
  old.close();
  queryRun('UPDATE workflow_state SET current_step = 3');
  // The second round shows that repeating initDb doesn't move a place that was already found.
  for (const _ of ['at the first start', 'at each later one']) {
    initDb();
    expect(runs.map(run => run.place()[1])).toEqual(['C', 'D', 3]);
  }
  expect(queryGet("SELECT 1 FROM sqlite_master WHERE name = 'step_places'")).toBeNull();
});

test('finds them also when an earlier version was used for a while', () => {
  const begun = stopAt('C', 'ABCD');
  // Without a step_id just the position counts, so this run stands at B.
  queryRun('UPDATE workflow_state SET current_step = 2, step_id = NULL WHERE job_id = ?', [begun.jobId]);
  const changed = stopAt('C', 'ABCD');
  // Position 3 of 'BCD' would be D; expecting C means that the stored step outweighs the number.
  queryRun('DELETE FROM job_steps WHERE id = ?', [changed.ids.A!]);
  const without = stopAt('C', 'ABCD');
  queryRun('DELETE FROM job_steps WHERE id = ?', [without.ids.C!]);
  const behind = stopAt('C', 'ABCD');
  behind.replaceBy('DAB');
  behind.replaceBy('DABC');
  behind.replaceBy('DAB');
  const moved = stopAt('C', 'ABCD');
  moved.replaceBy('BCD');
  queryRun('DELETE FROM job_steps WHERE id = ?', [moved.ids.C]);
  initDb();
  // Comes after initDb on purpose: B moves to the front here, and the run must follow it.
  begun.replaceBy('BCD');
  const places = [begun, changed, without, behind, moved].map(run => run.place()[1]);
  expect(places).toEqual(['B', 'C', 'D', 4, 'D']);
});
