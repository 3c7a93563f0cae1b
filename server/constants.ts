/** The `status:` values, in lower case, with which a workflow step's reply reports completion. */
export const WORKFLOW_COMPLETE_STATUSES = ['complete', 'success', 'done'];
