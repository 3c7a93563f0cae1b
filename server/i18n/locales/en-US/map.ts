/**
 * English texts for work on the rows of a table that ended early. They differ in what the user
 * must do: `rowsLeft` asks for rows to be moved back, `rowsFree` says that they still wait, and
 * `rowsUndone` leaves open whether the work was done. In the batch texts `{rows}` comes after a
 * line break, so a list of several lines can follow the sentence.
 */
export default {
  rowsLeft:
    'The work was broken off: in the table “{table}”, {count} row(s) are still at “{state}”, and nobody is working on them. Move them back to have them worked on again.',
  rowsFree:
    'The work was broken off: {count} row(s) of the table “{table}” have not been done. They still wait at “{state}”. Ask the agent to go on; a resident agent does so by itself, at the latest with the next row that comes.',
  rowsUndone:
    'The agent had taken up {count} row(s) of the table “{table}”, and all are still at “{state}”. If their work is done, move them on; otherwise ask the agent to go on; a resident agent also does them with the next row that comes.',
  batchBroken:
    'The batch over the table “{table}” was broken off when the workbench ended. “{job}” has not been done for these rows; select them and run it again if you still need it:\n{rows}',
  rowInWork: 'was being worked on',
  batchStopped:
    'The batch over the table “{table}” was stopped. “{job}” has not been done for these rows; select them and run it again if you still need it:\n{rows}',
  batchFailed: 'In the batch over the table “{table}”, “{job}” failed for these rows:\n{rows}',
};
