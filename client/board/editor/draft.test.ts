// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { Job, StepSummary } from '../../../server/shared/records/jobs.ts';
import { changesOf } from '../../shared/editing/changes.ts';
import { draftOfJob, jobFields, leadsAsStored, newStepDraft, stepFields } from './draft.ts';

/**
 * The given fields come last and override the defaults, so steps without a stepOrder all share 0.
 */
const step = (fields: object) =>
  ({
    description: null,
    agent: 'ada',
    stepType: 'task',
    plandeckId: null,
    stepOrder: 0,
    ...fields,
  }) as StepSummary;
const job = {
  title: 'Job',
  description: null,
  type: 'one-time',
  scheduleDays: [],
  scheduleTimes: [],
} as unknown as Job;
const agents = [{ id: 'CrewAI:ada', name: 'Ada' }] as Parameters<typeof draftOfJob>[2];

test('the form of a job sends back what was changed, and puts old names in order', () => {
  const steps = [
    step({ id: 'a', title: 'One' }),
    step({
      id: 'b',
      title: 'Two',
      stepOrder: 1,
      stepType: 'review',
      transitions: '{"pass":"3","fail":"step-1","more":"a"}',
    }),
    step({ id: 'c', title: 'Three', stepOrder: 2, agent: 'gone' }),
  ];
  // No plandecks are passed, so each agent comes from the step itself.
  const draft = draftOfJob(job, steps, agents, []);
  expect(changesOf(jobFields(draft), job)).toEqual({});
  // The agent "ada" is stored by name and becomes the id "CrewAI:ada", which counts as a change;
  // "gone" matches nobody and stays as it is. In the review, "3" turns into "c" and "step-1" into
  // "a", while the extra verdict "more" is carried over from the stored transitions.
  expect(draft.steps.map((edited, at) => changesOf(stepFields(edited, at), edited.stored!))).toEqual([
    { agent: 'CrewAI:ada' },
    { agent: 'CrewAI:ada', transitions: '{"pass":"c","fail":"a","more":"a"}' },
    {},
  ]);

  // The stored job is one-time, so its draft already holds the type and days of a new job.
  // Switching the schedule on sends them along, and the empty time is filtered out.
  Object.assign(draft, { description: 'New', isScheduled: true, scheduleTimes: ['09:00', ''] });
  draft.steps[2]!.title = 'Last';
  expect(changesOf(jobFields(draft), job)).toEqual({
    description: 'New',
    type: 'recurring',
    scheduleType: 'daily',
    scheduleDays: [1, 2, 3, 4, 5],
    scheduleTimes: ['09:00'],
  });
  expect(changesOf(stepFields(draft.steps[2]!, 2), steps[2]!)).toEqual({ title: 'Last' });
});

test('a review that names steps by position is written anew only when the user has changed what it leads to', () => {
  const review = { stepType: 'review', transitions: '{"pass":"3","fail":"step-1"}' };
  const stored = [step({ id: 'a' }), step({ id: 'b', ...review }), step({ id: 'c' })];
  const { steps } = draftOfJob(job, stored, agents, []);
  const [first, check, last] = steps as [any, any, any];
  const added = newStepDraft('task');
  // Positions are read against the given order. A step added at the end leaves "3" on c. Put
  // before the last one, it becomes number 3 itself; put in front, it takes "step-1" and pushes
  // the review to "3". In the last case the order is the same, but "step-1" still means a, not the
  // chosen c.
  const cases: [typeof steps, object, boolean][] = [
    [[first, check, last], {}, true],
    [[first, check, last, added], {}, true],
    [[first, check, added, last], {}, false],
    [[added, first, check, last], {}, false],
    [[first, check, last], { fail: 'c' }, false],
  ];
  for (const [order, changes, isKept] of cases) {
    expect(leadsAsStored({ ...check, ...changes }, order)).toBe(isKept);
  }
});
