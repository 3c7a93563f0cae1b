/** The user's mail: what the page, and agents where the user lets them, can do with it. */
export {
  addAccount,
  deleteAccount,
  listAccounts,
  providers,
  testAccount,
  updateAccount,
} from './accounts/index.ts';
export { performAction } from './actions/index.ts';
export { agentMail } from './agentMail.ts';
export { attachmentPath } from './attachments.ts';
export { deleteDraft, listDrafts, saveDraft, sendDraft } from './drafts/index.ts';
export { listFolders } from './folders.ts';
export { getThread, listThreads, setRemoteContentAllowed } from './messages/index.ts';
export {
  listOutbox,
  reconcileOutbox,
  resolveOutbox,
  retryOutbox,
  storeSent,
} from './outbox/operations.ts';
export { isMailRunning, mailFaults, mailService, startMail } from './running.ts';
export type { MailService } from './types.ts';
export { MAX_UPLOAD_BYTES, registerUpload } from './uploads.ts';
