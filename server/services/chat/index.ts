/** What the user says to agents and crews, and what is kept of it. */

export { compactChat, summariseText } from './compact.ts';
export { reconcileChats } from './reconcile.ts';
export { findRecipient, keepMessage, type Recipient, sendUserMessage } from './sendUserMessage.ts';
