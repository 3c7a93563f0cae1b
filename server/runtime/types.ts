/** Where these types were before they moved; to be removed. */
export type { LoopGuard, SubagentProgress, ToolStep } from '../shared/records/chat.ts';
export type { ConversationProtocol, ConversationScope } from './conversation/types.ts';
export type { LlmCall, LlmUsage, ModelStream, ToolCall, ToolSchema, WireMessage } from './llm/types.ts';
export type * from './session/types.ts';
export type * from './turn/types.ts';
