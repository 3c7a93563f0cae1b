/** Members of a run's context as SQL reads them; a damaged context has none, as it would fail the whole statement. */
const member = (name: string): string =>
  `CASE WHEN json_valid(context_json) THEN json_extract(context_json, '$.${name}') END`;

/** Indexed in just these words: a context can hold a book of knowledge, and is not to be read for them. */
export const NODE_ID = member('nodeId');
export const RETURN_AGENT = member('returnToAgentId');
export const REPLACED_BY = member('replacedByExecutionId');

/** Read at a start alone, and without an index. */
export const BATCH_ID = member('batchId');
export const ROW_ID = member('rowId');
/** What has become of the row, once its result is there, and why it has failed. */
export const WRITEBACK = member('writeback.status');
export const WRITEBACK_FAILURE = member('writeback.error');
