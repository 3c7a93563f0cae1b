/** What the record of a run says when nobody has said anything about it; the page has its own words for them. */
export const RUN_FAULTS = {
  interrupted: 'Execution interrupted by server restart',
  closeoutInterrupted: 'Worker handoff interrupted by server restart',
  noReport: 'Worker reply missing a valid NODE_CLOSE confirmation',
  noAgent: 'return Worker no longer exists',
  error: 'Worker error',
  cancelled: 'Worker cancelled',
} as const;

/** The code with which a job isn't started that runs already. */
export const JOB_IN_PROGRESS = 'JOB_IN_PROGRESS';
