/** What the record of a run says when the agent on duty has said nothing about it; the page has its own words for them. */
export const CLOSEOUT_FAULTS = {
  noReport: 'Worker reply missing a valid NODE_CLOSE confirmation',
  noAgent: 'return Worker no longer exists',
  error: 'Worker error',
  cancelled: 'Worker cancelled',
} as const;
