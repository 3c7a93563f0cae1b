/*
 * Covers mail from the account to the message that has left: accounts, folders, threads, drafts,
 * uploads and the outbox. A message is saved as a draft, which gives it an id, then sent by that
 * id, and the outbox methods deal with what comes of it. Calls that pass `MAIL_SERVER` may take up
 * to ten minutes; the others keep the default time of their helper. Nothing is stored on this
 * side.
 */
import type {
  MailAccount,
  MailAccountInput,
  MailActionInput,
  MailActionType,
  MailDraft,
  MailDraftInput,
  MailFolder,
  MailOperation,
  MailOutboxItem,
  MailProvider,
  MailThread,
  MailThreadPage,
  MailUpload,
  RemoteContent,
} from '../../../server/shared/records/mail.ts';
import { requestBlob, uploadFile } from './files.ts';
import { request, url } from './request.ts';

/** Mail servers answer when they like, and a large message takes long to leave. */
const MAIL_SERVER = { timeoutMs: 600_000 };

/**
 * Narrows and pages the list of threads. Members that are missing, null or empty are left out of
 * the query, so a null `cursor` asks the same as none.
 */
export interface ThreadFilter {
  accountId?: string;
  folderId?: string;
  query?: string;
  cursor?: string | null;
  limit?: number;
}

/**
 * One item under the key `outbox`, as sending and the later steps on an item answer it.
 * `getMailOutbox` uses the same key for a list.
 */
type Outbox = { outbox: MailOutboxItem };

/** The user's mail accounts, their messages, and what is written and sent. */
export const mailApi = {
  getMailProviders: () => request<{ providers: MailProvider[] }>('GET', '/api/mail/providers'),
  getMailAccounts: () => request<{ accounts: MailAccount[]; faults: string[] }>('GET', '/api/mail/accounts'),
  addMailAccount: (account: MailAccountInput) =>
    request<{ account: MailAccount }>('POST', '/api/mail/accounts', account),
  updateMailAccount: (id: string, fields: MailAccountInput) =>
    request<{ account: MailAccount }>('PATCH', url`/api/mail/accounts/${id}`, fields),
  deleteMailAccount: (id: string) => request('DELETE', url`/api/mail/accounts/${id}`),
  syncMailAccount: (id: string) => request('POST', url`/api/mail/accounts/${id}/sync`, {}, MAIL_SERVER),
  testMailAccount: (id: string) => request('POST', url`/api/mail/accounts/${id}/test`, {}, MAIL_SERVER),
  getMailFolders: (id: string) =>
    request<{ folders: MailFolder[] }>('GET', url`/api/mail/accounts/${id}/folders`),

  // `limit` is taken out of the filter because it is sent in any case, 50 when missing; the rest
  // holds only members that may be absent.
  getMailThreads: ({ limit = 50, ...filter }: ThreadFilter = {}) => {
    const query = new URLSearchParams({ limit: String(limit) });
    // Skips empty values, which `URLSearchParams` would otherwise write as text: a null cursor
    // would become `cursor=null`.
    for (const [name, value] of Object.entries(filter)) if (value) query.set(name, value);
    return request<MailThreadPage>('GET', `/api/mail/threads?${query}`);
  },
  getMailThread: (id: string) => request<{ thread: MailThread }>('GET', url`/api/mail/threads/${id}`),
  setMailRemoteContent: (accountId: string, messageId: string, allowed: boolean) =>
    request<{ remoteContent: RemoteContent }>(
      'PUT',
      url`/api/mail/accounts/${accountId}/messages/${messageId}/remote-content`,
      { allowed },
    ),
  mailAction: (type: MailActionType, action: MailActionInput) =>
    request<{ operation: MailOperation }>('POST', url`/api/mail/actions/${type}`, action, MAIL_SERVER),
  // Goes through `requestBlob`, so its limit is one minute and not that of `MAIL_SERVER`.
  downloadMailAttachment: (id: string) => requestBlob(url`/api/mail/attachments/${id}`),

  getMailDrafts: (accountId?: string) =>
    request<{ drafts: MailDraft[] }>('GET', `/api/mail/drafts${accountQuery(accountId)}`),
  // The id decides between changing and creating: a draft with one is patched, a draft without
  // one, or with an empty one, is posted as new. A caller must keep the id from the answer, or the
  // next save makes a second draft.
  saveMailDraft: (draft: MailDraftInput) =>
    draft.id
      ? request<{ draft: MailDraft }>('PATCH', url`/api/mail/drafts/${draft.id}`, draft)
      : request<{ draft: MailDraft }>('POST', '/api/mail/drafts', draft),
  deleteMailDraft: (id: string) => request('DELETE', url`/api/mail/drafts/${id}`),
  sendMailDraft: (id: string) => request<Outbox>('POST', url`/api/mail/drafts/${id}/send`, {}, MAIL_SERVER),
  // Belongs to no draft yet: the route names none, and the caller gets an `attachment` record
  // back.
  uploadMailAttachment: (file: File) => uploadFile<{ attachment: MailUpload }>('/api/mail/uploads', file),

  getMailOutbox: (accountId?: string) =>
    request<{ outbox: MailOutboxItem[] }>('GET', `/api/mail/outbox${accountQuery(accountId)}`),
  retryMailOutbox: (id: string) =>
    request<Outbox>('POST', url`/api/mail/outbox/${id}/retry`, {}, MAIL_SERVER),
  reconcileMailOutbox: (id: string) =>
    request<Outbox>('POST', url`/api/mail/outbox/${id}/reconcile`, {}, MAIL_SERVER),
  // The caller states the outcome here, whereas `reconcileMailOutbox` sends no opinion of its own.
  resolveMailOutbox: (id: string, outcome: 'sent' | 'not_sent') =>
    request<Outbox>('POST', url`/api/mail/outbox/${id}/resolve`, { outcome }, MAIL_SERVER),
  storeSentMailOutbox: (id: string) =>
    request<Outbox>('POST', url`/api/mail/outbox/${id}/store-sent`, {}, MAIL_SERVER),
};

/**
 * Brings its own question mark, so callers append it directly, and is empty when there is no
 * account. Standing below `mailApi` does no harm, as it is called only when a method runs, after
 * the module has loaded.
 */
const accountQuery = (accountId?: string) => (accountId ? url`?accountId=${accountId}` : '');
