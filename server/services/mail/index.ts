/** The user's mail: what the page, and agents where the user lets them, can do with it. */
export {
  addAccount,
  deleteAccount,
  listAccounts,
  providers,
  testAccount,
  updateAccount,
} from './accounts/index.ts';
export { agentMail } from './agentMail.ts';
export { attachmentPath } from './attachments.ts';
export { listFolders } from './folders.ts';
export { getThread, listThreads, setRemoteContentAllowed } from './messages/index.ts';
export { mailService, startMail } from './running.ts';
export type { MailService } from './types.ts';
export { MAX_UPLOAD_BYTES, registerUpload } from './uploads.ts';
