export default {
  late: 'In “{business}”, colleagues were faster with {count} of your changes. Their values stand, and yours wait for your decision: open the business on the map, where you can discard them all at once. Everything else goes on.',
  refused:
    'The company has not accepted a change of yours in “{business}”. Your later changes there wait until you have decided what becomes of it: open the business on the map.',
  forbidden:
    'The company does not allow you {count} of your changes in “{business}”. Nobody else sees them: open the business on the map, where you can discard them. Everything else goes on.',
  leftBehind:
    'The member who used this computer before had {count} change(s) in “{business}” that the company never got. They are not sent in your name, and their rows wait: open the business on the map to discard them. Everything else goes on.',
  fruitless: 'Nothing has come of work that you asked for in “{business}”:\n{rows}',
  why: {
    workInterrupted: 'the workbench was closed while it worked on this',
    workFailed: 'the work has failed',
    rowChanged:
      'somebody has changed these fields of the row meanwhile; the result is in the chat or run that did the work',
    noText: 'the answer was empty',
    noOutput: 'the answer was empty',
    noObject: 'the answer didn’t name the values for the row',
    cancelled: 'a colleague has cancelled it',
    ROW_NOT_FOUND: 'the row has been deleted',
    TEAM_ROW_MISSING: 'the row has been deleted',
    BASE_VERSION_CONFLICT: 'a colleague has just changed the same fields of the row',
    EXECUTION_REQUEST_NOT_FOUND: 'the company no longer knows of the request',
    EXECUTION_REVIEW_REQUIRED: 'earlier work at this row was never finished; have that done again first',
    LOCAL_CAPABILITY_MISSING: 'nobody does this work on this device',
    ROW_SYNC_REQUIRED: 'another change of this row was still on its way',
    OUTBOX_RESOLUTION_REQUIRED: 'this device has refused changes that must be settled first',
  },
  restored:
    'The company server has gone back to an earlier state of “{business}”, probably from a backup: the newest work may be missing there. What only this device still knew ({count} changes) is kept in this file, from which you can enter it again: {file}',
  lostHead:
    'What the company server no longer knew of “{business}” on {time}. Each entry says when it was done, by whom, and what it wrote.',
  lostDeletion: 'deleted',
  notConfigured: 'This workbench belongs to no company yet',
  noAnswer: 'The answer did not come from the company server. Does the network ask for a login?',
  noFile: 'The company server did not name a file',
};
