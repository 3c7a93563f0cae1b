export { registerConversationTools, unregisterConversationTools } from './conversationTools.ts';
export { contextProtocol } from './protocol.ts';
export { maybeCompact } from './segment/compact.ts';
export {
  append,
  appendWaiting,
  enterWaiting,
  getSnapshot,
  listActiveEvents,
  listConversation,
  listWaiting,
  prepareScope,
} from './store/index.ts';
