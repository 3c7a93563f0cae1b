const changed = 'Somebody else has changed it meanwhile.';
const taken = 'Somebody else is working on it.';
const broken = 'The company server can’t take it in this form.';

/** Why something can't be done in a business of the team, by the code of the rule that it breaks. */
export default {
  BASE_VERSION_CONFLICT: changed,
  BASE_VERSION_REQUIRED: changed,
  ROW_NOT_FOUND: 'The row has been deleted meanwhile.',
  TEAM_ROW_MISSING: 'The row has been deleted meanwhile.',
  ENTITY_ALREADY_EXISTS: 'It is there already.',
  WAITING_FOR_CONFLICT_RESOLUTION: 'It waits behind a change that was refused.',
  EXECUTION_ALREADY_CLAIMED: taken,
  EXECUTION_NOT_CLAIMABLE: 'Somebody else has taken it, or it has ended.',
  EXECUTION_CLAIM_LOST: 'Somebody else was faster, or the work took too long.',
  EXECUTION_LEASE_EXPIRED: 'The work took too long.',
  EXECUTION_REQUEST_NOT_FOUND: 'The request has gone.',
  EXECUTION_NOT_CANCELLABLE: 'Only the device that works on it can cancel it.',
  EXECUTION_REVIEW_REQUIRED: 'Earlier work at this row was never finished. Have that done again first.',
  EXECUTION_INTERRUPTED: 'The workbench was closed; the work goes on after its next start.',
  EXECUTION_LEFT: 'A colleague’s device has taken it and never finished it.',
  EXECUTION_REPEATED: 'It was taken and never finished, and has been done again since.',
  EXECUTION_FAILED: 'The work has failed.',
  LOCAL_CAPABILITY_MISSING: 'Nobody does this work on this device yet. Connect the capability first.',
  LOCAL_ITEM_MISSING: 'What you chose is no longer here.',
  CAPABILITY_UNKNOWN: 'The active version no longer has this capability.',
  OUTBOX_RESOLUTION_REQUIRED: 'Settle the refused changes of this device first.',
  ROW_SYNC_REQUIRED: 'A change of this row is still on its way. Try again in a moment.',
  TWIN_ACCESS_REVOKED: 'An administrator has closed this business, or your access to it.',
  MEMBER_CHANGED: 'It was written by the member who used this computer before, and never sent.',
  MEMBER_REPLACED: 'Somebody else has logged in on this computer.',
  COMPANY_LOGIN_EXPIRED:
    'Your login at the company has expired. Log in to the company again, or ask an administrator. What you have changed here is kept, and goes out then.',
  CHANGE_FORBIDDEN: 'You may see this business, but not change this.',
  CONFLICT_GONE: 'This has been settled already.',
  RELEASE_MISSING: 'Its version hasn’t arrived here yet.',
  RELEASE_UNKNOWN: 'The company no longer has this version.',
  UNSUPPORTED_FACT_TYPE: broken,
  UNSUPPORTED_PROTOCOL_VERSION: 'The company server needs another version of this application.',
};
