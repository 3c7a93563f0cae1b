export { streamChat } from './streamChat.ts';
export { createThinkSplitter } from './thinkSplitter.ts';
