import type {
  DraftMode,
  ImapSecurity,
  MailSender,
  OutboxStatus,
  SentCopyStatus,
  SpecialUse,
  SyncStatus,
} from '../../../shared/records/mail.ts';

/** SQLite has no booleans. */
export type Flag = 0 | 1;

export interface AccountRow {
  id: string;
  email: string;
  display_name: string | null;
  provider: string;
  enabled: Flag;
  agent_read: Flag;
  username: string;
  imap_host: string;
  imap_port: number;
  imap_tls: Flag;
  imap_security: ImapSecurity;
  smtp_host: string;
  smtp_port: number;
  smtp_tls: Flag;
  auth_method: string;
  sync_status: SyncStatus;
  last_sync_at: string | null;
  last_error: string | null;
  created_at: string;
  updated_at: string;
}

export interface FolderRow {
  id: string;
  account_id: string;
  path: string;
  name: string;
  delimiter: string;
  special_use: SpecialUse | null;
  uid_validity: string | null;
  last_uid: number;
  highest_modseq: string | null;
  sync_token: string | null;
  last_sync_at: string | null;
}

export interface MessageRow {
  id: string;
  account_id: string;
  message_key: string;
  rfc_message_id: string | null;
  in_reply_to: string | null;
  references_json: string;
  thread_id: string | null;
  subject: string;
  normalized_subject: string;
  from_json: string;
  to_json: string;
  cc_json: string;
  bcc_json: string;
  reply_to_json: string;
  addresses: string;
  message_date: string;
  snippet: string;
  text_body: string;
  html_body: string;
  body_truncated: Flag;
  size: number;
  has_attachments: Flag;
  is_read: Flag;
  is_starred: Flag;
  is_deleted: Flag;
  is_auto_reply: Flag;
  remote_content_allowed: Flag;
  created_at: string;
  updated_at: string;
}

export interface AttachmentRow {
  id: string;
  message_id: string;
  content_id: string | null;
  filename: string;
  mime_type: string;
  size: number;
  storage_path: string | null;
  checksum: string | null;
  inline: Flag;
  omitted_reason: string | null;
  created_at: string;
}

export interface DraftRow {
  id: string;
  account_id: string;
  mode: DraftMode;
  in_reply_to: string | null;
  references_json: string;
  thread_id: string | null;
  to_json: string;
  cc_json: string;
  bcc_json: string;
  subject: string;
  text_body: string;
  html_body: string;
  forwarded_html: string;
  /** JSON of `StoredAttachment[]`. */
  attachments_json: string;
  created_by: MailSender;
  created_at: string;
  updated_at: string;
}

/** What a draft carries: a cached attachment of a received message, or an uploaded file. */
export type StoredAttachment = { filename: string; mimeType: string; size: number } & (
  | { kind: 'mail'; attachmentId: string; contentId?: string }
  | { kind: 'upload'; uploadId: string }
);

/** Without `raw_mime`, which may hold 70 MB: who needs the message itself asks for that column alone. */
export interface OutboxRow {
  id: string;
  draft_id: string | null;
  draft_key: string | null;
  account_id: string;
  rfc_message_id: string;
  subject: string;
  envelope_json: string;
  status: OutboxStatus;
  provider_id: string | null;
  error: string | null;
  attempts: number;
  sent_append_status: SentCopyStatus;
  sent_append_error: string | null;
  created_at: string;
  updated_at: string;
  sent_at: string | null;
}
