/*
 * Finds what keeps the form of a job from being saved and answers with it as translated text, or
 * with an empty string. The checks go from the job to its details: name, schedule, number and
 * order of steps, the fields of each step, and last where the reviews lead. The first group with a
 * fault ends the search, so later checks can rely on earlier ones. Nothing here changes the draft.
 */
import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import { translate as t } from '../../shared/i18n.ts';
import { wasDeleted } from '../../shared/names/agents.ts';
import type { JobDraft, StepDraft } from './draft.ts';

/** What keeps a job from being saved, in the user's words; empty when nothing does. */
export function faultOf(draft: JobDraft, agents: ChatAgent[]): string {
  const { title, steps } = draft;
  if (!title.trim()) return t('board.toast.needJobName');
  const unscheduled = faultOfSchedule(draft);
  if (unscheduled) return unscheduled;
  if (steps.length === 0) return t('board.toast.needOneStep');
  // The length check above makes both assertions hold. A job whose single step is a review is
  // already stopped here.
  if (steps[0]!.kind === 'review') return t('board.toast.firstNotReview');
  if (steps.at(-1)!.kind === 'review') return t('board.toast.lastNotReview');
  // The faults of all steps are gathered, so that the user sees them at once. Steps are counted
  // from 1: an untitled second step is reported with n = 2.
  const missing = steps.flatMap((step, at) => missingIn(step, at + 1, agents));
  if (missing.length > 0) return [t('board.toast.fixSteps'), ...missing].join('\n');
  return faultOfReviews(steps, steps);
}

/** Whether the reviews among some steps lead to others that are there. */
export function faultOfReviews(some: StepDraft[], steps: StepDraft[]): string {
  const reviews = some.filter(({ kind }) => kind === 'review');
  // Only the first faulty review is named.
  return reviews.map(review => faultOfTargets(review, steps)).find(Boolean) ?? '';
}

/** Without a time a job would never start by itself, and without a day it would on each. */
function faultOfSchedule({ isScheduled, scheduleType, scheduleDays, scheduleTimes }: JobDraft): string {
  if (!isScheduled) return '';
  if (scheduleType === 'weekly' && scheduleDays.length === 0) return t('board.validate.dayRequired');
  // The form may hold empty rows: ['09:00', ''] passes, while [''] and [] do not.
  return scheduleTimes.some(Boolean) ? '' : t('board.validate.timeRequired');
}

function missingIn({ kind, plandeckId, title, agent }: StepDraft, n: number, agents: ChatAgent[]): string[] {
  // A plandeck step needs neither a title nor an agent of its own.
  if (kind === 'plandeck') return plandeckId ? [] : [t('board.validate.selectPlandeck', { n })];
  const place = { n, type: t(`board.step.types.${kind}`) };
  return [
    ...(title.trim() ? [] : [t('board.validate.titleRequired', place)]),
    ...(agent && !wasDeleted(agents, agent) ? [] : [t('board.validate.agentRequired', place)]),
  ];
}

function faultOfTargets({ title, pass, fail }: StepDraft, steps: StepDraft[]): string {
  const named = { title: title || t('board.step.untitled') };
  const isThere = (target: string) => steps.some(({ key }) => key === target);
  // An empty target matches no key, so without this line it would be reported as deleted.
  if (!pass || !fail) return t('board.validate.reviewNeedsTargets', named);
  if (!isThere(pass)) return t('board.validate.passTargetDeleted', named);
  return isThere(fail) ? '' : t('board.validate.failTargetDeleted', named);
}
