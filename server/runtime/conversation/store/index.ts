export {
  beginReview,
  cancelReview,
  completeReview,
  getCheckpoint,
  getSnapshot,
  listActiveEvents,
  listConversation,
  resume,
} from './checkpoint.ts';
export { append, getEvent, listEvents } from './events.ts';
export { forgetConversation } from './forget.ts';
export { nameFormerPictures } from './formerPictures.ts';
export { type BackfillOptions, prepareScope } from './legacy.ts';
export { DEFAULT_LIMIT_CHARS, read, withoutBulk } from './read.ts';
export type * from './records.ts';
export { isWorkingTask, TASK_STATUSES } from './records.ts';
export { citedEventIds } from './scope.ts';
export { search } from './search.ts';
export {
  commitSegment,
  createPendingSegment,
  dropPendingSegment,
  listSummaries,
  listSummarised,
  summarisedUpTo,
} from './segments.ts';
export { appendWaiting, enterWaiting, listWaiting } from './waiting.ts';
export { listLatestWishes, noteEnding, type Wish } from './wishes.ts';
