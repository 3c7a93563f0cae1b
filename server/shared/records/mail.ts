// Mail as the workbench, its HTTP API and the page know it.

/** One mailbox of the user; its password is never part of it. */
export interface MailAccount {
  id: string;
  email: string;
  displayName: string;
  provider: MailProviderId;
  /** Synchronised and watched. */
  enabled: boolean;
  /** Agents may search, read, draft and send. */
  agentRead: boolean;
  username: string;
  imapHost: string;
  imapPort: number;
  imapTls: boolean;
  imapSecurity: ImapSecurity;
  smtpHost: string;
  smtpPort: number;
  smtpTls: boolean;
  syncStatus: SyncStatus;
  lastSyncAt: string | null;
  lastError: string | null;
  unreadCount: number;
}

export type MailProviderId = '163' | 'qq' | 'exmail' | 'gmail' | 'outlook' | 'custom';
/** TLS from the first byte, by an upgrade that must succeed, or never. */
export type ImapSecurity = 'tls' | 'starttls' | 'none';
export type SyncStatus = 'idle' | 'syncing' | 'error';

/** The servers of a well-known provider; the entry for all others has only its id. */
export type MailProvider = { id: MailProviderId } & Partial<MailServers>;

export interface MailServers {
  imapHost: string;
  imapPort: number;
  imapTls: boolean;
  smtpHost: string;
  smtpPort: number;
  smtpTls: boolean;
}

/** What an account is made of and changed with; what is absent stays, or gets its default. */
export type MailAccountInput = Partial<
  MailServers &
    Pick<MailAccount, 'email' | 'displayName' | 'provider' | 'enabled' | 'agentRead' | 'username'> & {
      imapSecurity: ImapSecurity;
      authMethod: 'password';
      password: string;
      clearPassword: boolean;
    }
>;

export interface MailFolder {
  id: string;
  accountId: string;
  path: string;
  name: string;
  delimiter: string;
  specialUse: SpecialUse | null;
  messageCount: number;
  unreadCount: number;
  uidValidity: string | null;
  lastUid: number;
  highestModseq: string | null;
  lastSyncAt: string | null;
}

export type SpecialUse = '\\Inbox' | '\\Sent' | '\\Trash' | '\\Drafts' | '\\Junk' | '\\Archive' | '\\All';

export interface MailAddress {
  /** Empty when there is none. */
  name: string;
  address: string;
}

export interface MailThreadSummary {
  id: string;
  accountId: string;
  /** The local id of the newest message. */
  messageId: string;
  subject: string;
  snippet: string;
  lastMessageAt: string;
  messageCount: number;
  unreadCount: number;
  isRead: boolean;
  isStarred: boolean;
  hasAttachments: boolean;
  /** Who wrote the newest message. */
  from: MailAddress[];
  /** Who has got the newest one that lies in the listed folder. */
  to: MailAddress[];
  unfinished?: UnfinishedAction;
}

/** What the user has done to mails, and the server has not: not yet, or because it can't. */
export interface UnfinishedAction {
  type: MailActionType;
  status: 'queued' | 'failed';
  error: string;
}

export interface MailThreadPage {
  items: MailThreadSummary[];
  nextCursor: string | null;
}

export interface MailThread {
  id: string;
  accountId: string;
  subject: string;
  messages: MailMessage[];
  unfinished?: UnfinishedAction;
}

export interface MailMessageHead {
  /** The local id. */
  id: string;
  accountId: string;
  /** The Message-ID header. */
  messageId: string | null;
  threadId: string | null;
  subject: string;
  from: MailAddress[];
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  replyTo: MailAddress[];
  date: string;
  snippet: string;
  isRead: boolean;
  isStarred: boolean;
  hasAttachments: boolean;
  /** The user lets the images of this message load from the network. */
  remoteContentAllowed: boolean;
  folders: Pick<MailFolder, 'id' | 'path' | 'name' | 'specialUse'>[];
  attachments: MailAttachment[];
}

export interface MailMessage extends MailMessageHead {
  text: string;
  html: string;
  /** A part of the body was too long to be kept, or all of it to be fetched. */
  bodyTruncated: boolean;
}

export interface MailAttachment {
  id: string;
  contentId: string | null;
  filename: string;
  mimeType: string;
  size: number;
  inline: boolean;
  omittedReason: string | null;
  /** The file is on this computer. */
  available: boolean;
}

export interface RemoteContent {
  accountId: string;
  messageId: string;
  allowed: boolean;
}

/** A file that the user has added to a draft. */
export interface MailUpload {
  id: string;
  filename: string;
  mimeType: string;
  size: number;
}

export type DraftMode = 'new' | 'reply' | 'replyAll' | 'forward';

export interface MailDraft {
  id: string;
  accountId: string;
  mode: DraftMode;
  /** The Message-ID of what it answers. */
  messageId: string | null;
  threadId: string | null;
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  subject: string;
  text: string;
  html: string;
  /** The HTML of a forwarded mail. It goes out below what is typed; the text holds what it says. */
  forwarded?: string;
  attachments: DraftAttachment[];
  createdBy: MailSender;
  createdAt: string;
  updatedAt: string;
  /** What has become of it when it was sent: it is on its way, was refused, or nobody knows. */
  outboxStatus?: Exclude<OutboxStatus, 'sent'>;
  /** Why it wasn't sent, or why nobody knows. */
  outboxError?: string;
}

export type MailSender = 'user' | 'agent';

/** Names an attachment of a received message, or an upload. */
export interface DraftAttachment {
  attachmentId?: string;
  /** By which a forwarded mail shows it. */
  contentId?: string;
  uploadId?: string;
  filename: string;
  mimeType: string;
  size: number;
}

/** What a draft is made of and changed with; what is absent stays, or follows from the answered message. */
export interface MailDraftInput {
  id?: string;
  /** A UUID by which the author of a new draft knows it again, whatever becomes of the answer; its id ends with it. */
  key?: string;
  accountId?: string;
  mode?: DraftMode;
  /** The local id of the message that is answered or forwarded. */
  messageId?: string;
  to?: AddressInput;
  cc?: AddressInput;
  bcc?: AddressInput;
  subject?: string;
  text?: string;
  html?: string;
  /** An empty text leaves a forwarded mail away. */
  forwarded?: '';
  attachments?: { attachmentId?: string; uploadId?: string; id?: string }[];
  /** When the draft was last changed as far as the author knows; a newer version is then never written over. */
  replaces?: string;
}

/** A text holds addresses separated by commas. */
export type AddressInput = string | (string | Partial<MailAddress>)[];

export interface MailOutboxItem {
  id: string;
  /** Also after the draft is gone. */
  draftId: string | null;
  accountId: string;
  /** The Message-ID, the same in every attempt. */
  messageId: string;
  subject: string;
  /** Everybody's address, those in copy included. */
  recipients: string[];
  status: OutboxStatus;
  providerId: string | null;
  error: string | null;
  attempts: number;
  sentAppendStatus: SentCopyStatus;
  sentAppendError: string | null;
  createdAt: string;
  updatedAt: string;
  sentAt: string | null;
}

/** `uncertain`: the server may have taken the message, and only the user or the Sent folder can tell. */
export type OutboxStatus = 'queued' | 'sending' | 'sent' | 'failed' | 'uncertain';
export type SentCopyStatus = 'pending' | 'stored' | 'failed';

export type MailActionType = 'read' | 'star' | 'move' | 'archive' | 'delete';

/** The body of `POST /api/mail/actions/:type`. */
export interface MailActionInput {
  accountId: string;
  messageIds: string[];
  /** Where the user acted. */
  folderId?: string;
  /** False clears the mark. */
  value?: boolean;
  destinationFolderId?: string;
  /** A request that is repeated under the same id acts once. */
  operationId?: string;
}

/** An action on its way to the server, as it is stored. */
export interface MailOperation {
  id: string;
  account_id: string;
  type: MailActionType;
  /** JSON of `MailOperationPayload`. */
  payload_json: string;
  status: 'queued' | 'applying' | 'done' | 'failed';
  attempts: number;
  last_error: string | null;
  created_at: string;
  updated_at: string;
}

export type MailOperationPayload = Pick<
  MailActionInput,
  'messageIds' | 'folderId' | 'value' | 'destinationFolderId'
> & {
  /** Which copies are moved, and which destroyed: decided when the user acts, however late the server hears of it. */
  moves?: MailPlace[];
  destroys?: MailPlace[];
};

export type MailPlace = [messageId: string, folderId: string];

export interface MailEvents {
  mail_account_updated: {
    accountId: string;
    syncStatus?: SyncStatus;
    lastSyncAt?: string;
    deleted?: true;
  };
  mail_thread_updated: { accountId: string; messageIds?: string[]; draftId?: string };
  mail_outbox_updated: {
    accountId: string;
    outboxId: string;
    status: OutboxStatus;
    sentAppendStatus?: SentCopyStatus;
  };
  /** New in the inbox of an account that is open to agents; never with the body. */
  mail_message_received: {
    accountId: string;
    messageId: string;
    folderId: string;
    subject: string;
    from: MailAddress[];
    date: string;
    hasAttachments: boolean;
    /** Nobody has written it; it wakes no agents. */
    isAutoReply?: true;
    /** Those that had an agent here write it, the latest last. */
    triggers?: string[];
  };
}
