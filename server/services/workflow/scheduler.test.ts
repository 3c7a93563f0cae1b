/*
 * Checks when a schedule wants a run: a table of single moments for isDue, then the two nights of
 * the year in which the clock changes. The last test drives startScheduler itself with fake timers
 * and a real database, because there the stored starts decide.
 */
import { expect, test, vi } from 'vitest';
import { attach } from '../../models/appWorkflows.ts';
import { initDb, queryRun } from '../../models/db.ts';
import { createJob } from '../../models/job.ts';
import { createExecution } from '../../models/jobExecutions.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { isDue, startScheduler } from './scheduler.ts';

/**
 * Due at 09:00 on any day unless a case overrides a field; the cast allows the other fields to be
 * missing.
 */
const job = (fields: Partial<Job>) =>
  ({
    type: 'recurring',
    status: 'idle',
    appMeta: null,
    scheduleType: 'daily',
    scheduleDays: [],
    scheduleTimes: ['09:00', '18:30'],
    lastExecution: null,
    ...fields,
  }) as Job;
/**
 * The run has failed on purpose: one that began in this minute counts, however it ended.
 */
const ran = (started_at: string) => ({
  lastExecution: { id: 'run', status: 'error', started_at, completed_at: null } as const,
});
/**
 * Months count from 0, so this is 5 March. The 20 seconds show that the whole minute counts.
 */
const FRIDAY = new Date(2027, 2, 5, 9, 0, 20);
const SUNDAY = new Date(2027, 2, 7, 9, 0);
const utc = (time: Date) => time.toISOString();

test.each<[string, Partial<Job>, Date, boolean]>([
  ['daily at its time', {}, FRIDAY, true],
  ['daily at another time', {}, new Date(2027, 2, 5, 9, 1), false],
  ['daily on a Sunday, whatever days are stored', { scheduleDays: [1] }, SUNDAY, true],
  ['weekly on a day of the week', { scheduleType: 'weekly', scheduleDays: [1, 5] }, FRIDAY, true],
  ['weekly on another day', { scheduleType: 'weekly', scheduleDays: [1] }, FRIDAY, false],
  ['weekly without days on a workday', { scheduleType: 'weekly' }, FRIDAY, true],
  ['weekly without days on a Sunday', { scheduleType: 'weekly' }, SUNDAY, false],
  ['weekly on day 7', { scheduleType: 'weekly', scheduleDays: [7] }, SUNDAY, true],
  ['without any time', { scheduleTimes: [] }, FRIDAY, false],
  ['started by hand only', { type: 'one-time' }, FRIDAY, false],
  ['still running', { status: 'in-progress' }, FRIDAY, false],
  ['a paused app', { appMeta: { paused: true } }, FRIDAY, false],
  ['an app that goes on', { appMeta: { published: true } }, FRIDAY, true],
  ['begun before a restart in this minute', ran(utc(FRIDAY).slice(0, 19).replace('T', ' ')), FRIDAY, false],
  ['begun the day before', ran(utc(new Date(2027, 2, 4, 9, 0))), FRIDAY, true],
])('a job that is %s', (_, fields, now, due) => {
  expect(isDue(job(fields), now)).toBe(due);
});

test('in the night of summer time, what is due in the missing hour begins at its end', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const nightly = job({ scheduleTimes: ['02:30'] });
  const dueIn = (minute: string) => isDue(nightly, new Date(`2027-03-28T${minute}:00Z`));
  // At 01:00 UTC the clock jumps from 02:00 to 03:00, so 02:30 never comes. The job is due at
  // 03:00 local time and not again at 03:30.
  expect(['00:59', '01:00', '01:01', '01:30'].map(dueIn)).toEqual([false, true, false, false]);
  vi.unstubAllEnvs();
});

test('in the night when an hour comes twice, each time in it begins one run, also of an app', async () => {
  initDb();
  vi.stubEnv('TZ', 'Europe/Berlin');
  // 01:55 local time. 02:15 comes at 00:15 and 01:15 UTC, 02:45 at 00:45 and 01:45 UTC.
  vi.useFakeTimers({ now: new Date('2027-10-30T23:55:00Z') });
  const schedule = { type: 'recurring', scheduleTimes: ['02:15', '02:45'] };
  const { id: plain } = createJob({ title: 'Plain', ...schedule });
  const { id: shell } = createJob({ title: 'App', appMeta: { container: true }, ...schedule });
  const { id: copy } = createJob({ title: 'Copy' });
  // The app's schedule starts the attached copy, so the copy's id is expected below and not the
  // shell's.
  attach(shell, copy, 'main');
  const begun: string[] = [];
  const start = async (jobId: string) => {
    begun.push(jobId);
    const { id } = createExecution(jobId);
    // Date is faked here, so the stored start lies in the simulated night.
    queryRun('UPDATE job_executions SET started_at = ? WHERE id = ?', [new Date().toISOString(), id]);
    return { success: true };
  };
  // A new scheduler each hour stands for a restarted backend: only the database can tell it at
  // 01:15 UTC that 02:15 has had its run.
  for (let hour = 0; hour < 4; hour++) {
    const stop = startScheduler(start);
    await vi.advanceTimersByTimeAsync(60 * 60_000);
    stop();
  }
  vi.useRealTimers();
  vi.unstubAllEnvs();
  // Two runs for each job, one per scheduled time; the order doesn't matter.
  expect(begun.toSorted()).toEqual([plain, plain, copy, copy].toSorted());
});
