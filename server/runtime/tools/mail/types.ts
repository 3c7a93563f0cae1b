import type { MailDraft, MailDraftInput, MailOutboxItem } from '../../../shared/records/mail.ts';

/** What agents can do with the mail that the user has opened to them. What can't be done is thrown as a refusal. */
export interface AgentMail {
  /** Whether the user has opened any account to agents. */
  hasAccounts: () => boolean;
  /** Whether agents hear of new mail in an account, or in any. */
  tellsNews: (accountId: string | null) => boolean;
  search: (search: {
    accountId?: string;
    folderId?: string;
    query?: string;
    cursor?: string;
    limit?: unknown;
  }) => Promise<object>;
  read: (page: { accountId: string; messageId: string; offset?: unknown; limit?: unknown }) => object;
  exportAttachment: (attachment: { accountId: string; attachmentId: string }) => Promise<object>;
  saveDraft: (draft: MailDraftInput) => MailDraft;
  sendDraft: (draftId: string) => Promise<MailOutboxItem>;
}
