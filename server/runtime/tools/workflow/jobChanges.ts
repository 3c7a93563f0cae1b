import { isRecord } from '../../../shared/isRecord.ts';
import type { Item } from './steps.ts';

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

/** The changes that a model has written; what isn't understood is refused, with what there is. */
export function readJobChanges(changes: unknown): Item {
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
  const { status } = changes;
  if (status !== undefined && status !== null && !STATUSES.includes(status as string)) {
    throw new Error(
      `"${status}" is no status that can be set. Statuses: ${STATUSES.join(', ')}. run_job starts a job.`,
    );
  }
  return changes;
}
