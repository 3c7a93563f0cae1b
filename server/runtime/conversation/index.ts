export { registerConversationTools, unregisterConversationTools } from './conversationTools.ts';
export { contextProtocol } from './protocol.ts';
export { maybeCompact } from './segment/compact.ts';
export {
  append,
  appendWaiting,
  enterWaiting,
  forgetConversation,
  getSnapshot,
  listActiveEvents,
  listConversation,
  listLatestWishes,
  listWaiting,
  nameFormerPictures,
  noteEnding,
  prepareScope,
  type StoredEvent,
  type Wish,
} from './store/index.ts';
