/** The names of the days, as schedules count them; some call Sunday 7. */
export const DAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'] as const;

/** The days in the order in which people read a week. */
export const WEEK = [1, 2, 3, 4, 5, 6, 0];
