import { isRecord } from '../../../shared/isRecord.ts';
import { textOf } from '../definition.ts';
import { agentFinder, expectCard, type Item } from './steps.ts';

/** What agents change of a job itself; its steps have a tool of their own. */
const FIELDS = [
  'title',
  'description',
  'status',
  'type',
  'plandeckId',
  'agentId',
  'crewId',
  'scheduleType',
  'scheduleDays',
  'scheduleTimes',
];
/** Names that the stored record has for some of them. */
const OTHER_NAMES = ['plandeck', 'agent', 'crew_id'];
/** A job that says it is running can't be changed or started any more. */
const STATUSES = ['idle', 'todo', 'done', 'error'];

const listOf = (fits: (item: unknown) => boolean) => (value: unknown) =>
  Array.isArray(value) && value.every(fits);

const VALUES: Record<string, { fits: (value: unknown) => boolean; form: string }> = {
  status: {
    fits: value => STATUSES.includes(value as string),
    form: `statuses that can be set are ${STATUSES.join(', ')}. run_job starts a job.`,
  },
  type: { fits: value => ['one-time', 'recurring'].includes(value as string), form: 'one-time or recurring' },
  scheduleType: { fits: value => ['daily', 'weekly'].includes(value as string), form: 'daily or weekly' },
  scheduleDays: {
    fits: listOf(day => Number.isInteger(day) && Number(day) >= 0 && Number(day) <= 6),
    form: 'a list of numbers from 0 (Sunday) to 6',
  },
  scheduleTimes: {
    fits: listOf(time => /^([01]\d|2[0-3]):[0-5]\d$/.test(String(time))),
    form: 'a list of local times such as "09:00"',
  },
};

/** What an agent has to know to change a job. */
export const JOB_CHANGES =
  'JSON object with any of title, description, agentId, plandeckId, status, and for a schedule scheduleType: daily | weekly, scheduleDays: [0 (Sunday) to 6], scheduleTimes: ["09:00"]; type "one-time" ends it';

/** The changes that a model has written; what isn't understood is refused, with what there is. */
export async function readJobChanges(changes: unknown): Promise<Item> {
  if (!isRecord(changes)) throw new Error('updates must be a JSON object');
  if ('appMeta' in changes) {
    throw new Error(
      'appMeta holds the programs and permissions of a mini app, which update_vnxapp changes and the user allows.',
    );
  }
  const unknown = Object.keys(changes).filter(name => ![...FIELDS, ...OTHER_NAMES].includes(name));
  if (unknown.length > 0) {
    throw new Error(`a job has no ${unknown.join(', ')} to change. Fields: ${FIELDS.join(', ')}`);
  }
  for (const [name, { fits, form }] of Object.entries(VALUES)) {
    const value = changes[name] ?? null;
    if (value !== null && !fits(value)) throw new Error(`${JSON.stringify(value)} is no ${name}: ${form}`);
  }
  if (changes.plandeckId) expectCard(textOf(changes.plandeckId));
  // Of a job that runs once, a schedule would never count.
  const isScheduled = ['scheduleType', 'scheduleDays', 'scheduleTimes'].some(name => changes[name]);
  const { agent, agentId = agent, ...others } = changes;
  return {
    ...(isScheduled && { type: 'recurring' }),
    ...others,
    ...(agentId !== undefined && { agentId: (await agentFinder())(agentId) }),
  };
}
