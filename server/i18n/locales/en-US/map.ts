export default {
  rowsLeft:
    'The work was broken off: in the table “{table}”, {count} row(s) are still at “{state}”, and nobody is working on them. Move them back to have them worked on again.',
  batchBroken:
    'The batch over the table “{table}” was broken off when the workbench ended. “{job}” has not been done for these rows; select them and run it again if you still need it:\n{rows}',
  rowInWork: 'was being worked on',
  batchStopped:
    'The batch over the table “{table}” was stopped. “{job}” has not been done for these rows; select them and run it again if you still need it:\n{rows}',
  batchFailed: 'In the batch over the table “{table}”, “{job}” failed for these rows:\n{rows}',
};
