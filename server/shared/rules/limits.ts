/** How many steps an agent's turn may take before it must ask for more. */
export const AGENT_MAX_ITERATIONS = 300;

/** What one upload may bring. */
export const MAX_UPLOAD_FILES = 20;
export const MAX_UPLOAD_BYTES = 20 * 1024 * 1024;

/** How many results a web search gives where the settings name no number. */
export const DEFAULT_SEARCH_RESULTS = 5;

/** Of a job or a task, in characters. */
export const MAX_TITLE_LENGTH = 200;

/** For so many rows of a business table a job runs at once. */
export const MAX_BATCH_ROWS = 20;

/** So often events and intervals wake an agent in a day. */
export const MAX_WAKES_PER_DAY = 50;
