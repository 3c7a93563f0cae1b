export {
  INVALID_ARGS_PLACEHOLDER,
  normalizeToolCalls,
  toWireCall,
} from './calls.ts';
export {
  MISSING_TOOL_RESULT,
  sanitizeToolCallMessages,
} from './repair.ts';
export { CANCELLED_RESULT, readSpillPointer, spillPointer } from './resultTexts.ts';
export { findTextToolCalls } from './textToolCalls.ts';
export { describeArgumentFault, parseWritten } from './writtenJson.ts';
