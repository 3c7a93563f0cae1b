/** The `status:` values, in lower case, with which a workflow step's reply reports completion. */
export const WORKFLOW_COMPLETE_STATUSES = ['complete', 'success', 'done'];

/** Stands for a stored key in answers of the API; an update that carries it keeps the stored key. */
export const MASK = '***';
