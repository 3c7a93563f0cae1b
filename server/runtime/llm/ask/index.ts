export { emptyAnswer, hasOutput, type ModelAnswer } from './answer.ts';
export { type Asked, type AskOptions, askModel, type Retry, wholeAnswer } from './askModel.ts';
export { isRetryableStreamError } from './retryable.ts';
