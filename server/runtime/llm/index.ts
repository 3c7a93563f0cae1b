export {
  type Asked,
  askModel,
  emptyAnswer,
  hasOutput,
  isRetryableStreamError,
  type ModelAnswer,
  type Retry,
  wholeAnswer,
} from './ask/index.ts';
export { keepBooks } from './metering.ts';
export { explainTest, inUsersWords, retryFacts, translateLlmError } from './modelErrors.ts';
export { MAX_PICTURE_BYTES } from './pictureFiles.ts';
export { fitReasoning, needsReasoning, withReasoningContract } from './reasoningContract.ts';
export { streamChat } from './streamChat.ts';
