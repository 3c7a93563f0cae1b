// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest';
import type { StepType } from '../../../server/shared/records/jobs.ts';
import { loadLaterTexts, setClientLocale } from '../../shared/i18n.ts';
import { formerNames } from '../../shared/names/agents.ts';
import { faultOf } from './check.ts';
import { type JobDraft, newJobDraft, newStepDraft, type StepDraft } from './draft.ts';

// The expected faults are English sentences, so the texts must be loaded and the locale set before
// any case runs. The entry for ben sets up the case of the deleted agent below.
beforeAll(async () => {
  await loadLaterTexts();
  setClientLocale('en-US');
  formerNames.ben = 'Ben';
});

/**
 * Fills in what a step needs, so that a case breaks only what it names. The given fields are
 * spread last and win; the key doubles as the title, which is why faults speak of step "two".
 */
const step = (kind: StepType, key: string, fields: Partial<StepDraft> = {}): StepDraft => ({
  ...newStepDraft(kind),
  key,
  title: key,
  agent: 'a',
  plandeckId: 'PD-001',
  ...fields,
});
const [first, last] = [step('task', 'one'), step('task', 'three')];
/**
 * Puts the review between two sound tasks, so its place is valid and only its pass and fail
 * targets, which are step keys, can be at fault.
 */
const review = (fields: Partial<StepDraft>) => [first, step('review', 'two', fields), last];

test.each<[string, Partial<JobDraft>, string]>([
  ['no time', { scheduleTimes: [''] }, 'Please set a run time'],
  ['no day', { scheduleType: 'weekly', scheduleDays: [] }, 'Please choose at least one day of the week'],
  ['no day that counts', { scheduleDays: [] }, ''],
])('a schedule with %s', (_, schedule, fault) => {
  const draft = { ...newJobDraft(), title: 'Job', steps: [first!], ...schedule };
  // The same draft is checked with and without a schedule: bad times or days count only when it is
  // switched on, and missing days only when it is weekly.
  expect(faultOf({ ...draft, isScheduled: true }, [])).toBe(fault);
  expect(faultOf(draft, [])).toBe('');
});

// Some cases also fix the order of the checks. A blank name without steps reports the name, and a
// lone review, both first and last, reports the first place. Missing step fields are gathered into
// one message, one line each, while an empty string means the job can be saved.
test.each<[string, string, StepDraft[], string]>([
  ['a blank name', ' ', [], 'Please enter a job name'],
  ['no step', 'Job', [], 'A job needs at least 1 step'],
  ['a review alone', 'Job', [step('review', 'one')], 'The first step cannot be a review'],
  [
    'a review at the end',
    'Job',
    [first, step('review', 'two')],
    'The last step cannot be a review; review must be a middle step',
  ],
  [
    'everything that steps lack',
    'Job',
    [step('task', 'one', { title: ' ', agent: '' }), step('plandeck', 'two', { plandeckId: '', agent: '' })],
    `Please complete the step info:
Step 1 (Task): title is required
Step 1 (Task): agent is required
Step 2 (Plandeck): please select a Plandeck`,
  ],
  [
    'an agent who was deleted meanwhile',
    'Job',
    [step('task', 'one', { agent: 'CrewAI:ben' })],
    'Please complete the step info:\nStep 1 (Task): agent is required',
  ],
  [
    'a review that leads nowhere',
    'Job',
    review({ pass: 'three' }),
    'Step "two" is a review step; both pass and reject targets are required',
  ],
  [
    'a review of a step that is gone',
    'Job',
    review({ pass: 'three', fail: 'gone' }),
    'The reject target of step "two" has been deleted. Please reconfigure',
  ],
  ['nothing', 'Job', review({ pass: 'three', fail: 'one' }), ''],
])('%s keeps a job from being saved', (_, title, steps, fault) => {
  expect(faultOf({ ...newJobDraft(), title, steps }, [])).toBe(fault);
});
