/** Why some work has come to nothing, where the stored reason isn't made for people. */
export default {
  workInterrupted: 'the workbench was closed while it worked on this',
  workFailed: 'the work has failed',
  rowChanged:
    'somebody has changed these fields of the row meanwhile; the result is in the chat or run that did the work',
  noText: 'the answer was empty',
  noOutput: 'the answer was empty',
  noObject: 'the answer didn’t name the values for the row',
  CANCELLED: 'a colleague has cancelled it',
  ROW_NOT_FOUND: 'the row has been deleted',
  TEAM_ROW_MISSING: 'the row has been deleted',
  BASE_VERSION_CONFLICT: 'a colleague has just changed the same fields of the row',
  EXECUTION_REQUEST_NOT_FOUND: 'the company no longer knows of the request',
  EXECUTION_REVIEW_REQUIRED: 'earlier work at this row was never finished; have that done again first',
  LOCAL_CAPABILITY_MISSING: 'nobody does this work on this device',
  ROW_SYNC_REQUIRED: 'another change of this row was still on its way',
  OUTBOX_RESOLUTION_REQUIRED: 'this device has refused changes that must be settled first',
  closeoutInterrupted: 'the workbench was closed while its result was looked at',
  noReport: 'the agent did not say whether the result is fine',
  noAgent: 'the agent who was to look at the result no longer exists',
  error: 'the agent failed while it looked at the result',
  cancelled: 'the agent was stopped while it looked at the result',
};
