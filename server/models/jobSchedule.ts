import type { Job, JobRow } from '../shared/records/jobs.ts';
import { readList } from './jsonColumns.ts';

const WORKDAYS = [1, 2, 3, 4, 5];
const WHOLE_WEEK = [1, 2, 3, 4, 5, 6, 0];
const DEFAULT_TIMES = ['09:00'];

export interface ScheduleFields {
  scheduleType?: string | null;
  /** An empty list or null means every day. */
  scheduleDays?: number[] | null;
  /** Null means the default; with an empty list the job is only started by hand. */
  scheduleTimes?: string[] | null;
}

type ScheduleColumns = Pick<JobRow, 'schedule_type' | 'schedule_days' | 'schedule_times'>;

export function newSchedule(type: string, fields: ScheduleFields): ScheduleColumns {
  const { scheduleType, scheduleDays = null, scheduleTimes = null } = fields;
  return changedSchedule(type, EMPTY, { scheduleType, scheduleDays, scheduleTimes });
}

/** Fields that are absent keep what is stored. A job that becomes recurring without any runs on workdays. */
export function changedSchedule(
  type: string,
  stored: ScheduleColumns,
  { scheduleType, scheduleDays, scheduleTimes }: ScheduleFields,
): ScheduleColumns {
  if (type !== 'recurring') return EMPTY;
  const days = scheduleDays?.length ? scheduleDays : WHOLE_WEEK;
  const times = scheduleTimes ?? DEFAULT_TIMES;
  return {
    schedule_type: scheduleType ?? stored.schedule_type ?? 'daily',
    schedule_days:
      scheduleDays === undefined ? stored.schedule_days || JSON.stringify(WORKDAYS) : JSON.stringify(days),
    schedule_times:
      scheduleTimes === undefined
        ? stored.schedule_times || JSON.stringify(DEFAULT_TIMES)
        : JSON.stringify(times),
  };
}

export function readSchedule(row: JobRow): Pick<Job, 'scheduleType' | 'scheduleDays' | 'scheduleTimes'> {
  if (row.type !== 'recurring') return { scheduleType: null, scheduleDays: [], scheduleTimes: [] };
  return {
    scheduleType: row.schedule_type,
    scheduleDays: readList(row.schedule_days, WORKDAYS),
    scheduleTimes: readList(row.schedule_times, DEFAULT_TIMES),
  };
}

const EMPTY: ScheduleColumns = { schedule_type: null, schedule_days: null, schedule_times: null };
