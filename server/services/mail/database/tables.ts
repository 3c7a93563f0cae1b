/**
 * Every table, index and trigger in today's form. What older files can't have before they are migrated stands in
 * `LATER_INDEXES`.
 */
export const TABLES = `
  CREATE TABLE IF NOT EXISTS mail_accounts (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE COLLATE NOCASE,
    display_name TEXT,
    provider TEXT NOT NULL DEFAULT 'custom',
    enabled INTEGER NOT NULL DEFAULT 1,
    agent_read INTEGER NOT NULL DEFAULT 0,
    username TEXT NOT NULL,
    imap_host TEXT NOT NULL,
    imap_port INTEGER NOT NULL,
    imap_tls INTEGER NOT NULL DEFAULT 1,
    imap_security TEXT NOT NULL DEFAULT 'tls',
    smtp_host TEXT NOT NULL,
    smtp_port INTEGER NOT NULL,
    smtp_tls INTEGER NOT NULL DEFAULT 1,
    auth_method TEXT NOT NULL DEFAULT 'password',
    oauth_client_id TEXT,
    oauth_tenant TEXT NOT NULL DEFAULT 'common',
    oauth_authorized INTEGER NOT NULL DEFAULT 0,
    sync_status TEXT NOT NULL DEFAULT 'idle',
    last_sync_at TEXT,
    last_error TEXT,
    needs_rereading INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS mail_folders (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE,
    path TEXT NOT NULL,
    name TEXT NOT NULL,
    delimiter TEXT NOT NULL DEFAULT '/',
    special_use TEXT,
    uid_validity TEXT,
    last_uid INTEGER NOT NULL DEFAULT 0,
    highest_modseq TEXT,
    sync_token TEXT,
    last_sync_at TEXT,
    UNIQUE (account_id, path)
  );
  CREATE INDEX IF NOT EXISTS idx_mail_folders_account ON mail_folders (account_id);

  CREATE TABLE IF NOT EXISTS mail_threads (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE,
    subject TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_mail_threads_account ON mail_threads (account_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_mail_threads_latest ON mail_threads (updated_at DESC, id DESC);

  CREATE TABLE IF NOT EXISTS mail_messages (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE,
    message_key TEXT NOT NULL,
    rfc_message_id TEXT,
    in_reply_to TEXT,
    references_json TEXT NOT NULL DEFAULT '[]',
    thread_id TEXT,
    subject TEXT NOT NULL DEFAULT '',
    normalized_subject TEXT NOT NULL DEFAULT '',
    from_json TEXT NOT NULL DEFAULT '[]',
    to_json TEXT NOT NULL DEFAULT '[]',
    cc_json TEXT NOT NULL DEFAULT '[]',
    bcc_json TEXT NOT NULL DEFAULT '[]',
    reply_to_json TEXT NOT NULL DEFAULT '[]',
    addresses TEXT NOT NULL DEFAULT '',
    message_date TEXT NOT NULL,
    snippet TEXT NOT NULL DEFAULT '',
    body_truncated INTEGER NOT NULL DEFAULT 0,
    size INTEGER NOT NULL DEFAULT 0,
    has_attachments INTEGER NOT NULL DEFAULT 0,
    is_read INTEGER NOT NULL DEFAULT 0,
    is_starred INTEGER NOT NULL DEFAULT 0,
    is_deleted INTEGER NOT NULL DEFAULT 0,
    is_auto_reply INTEGER NOT NULL DEFAULT 0,
    remote_content_allowed INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    -- Last, so that nobody who wants something else has to read past them.
    text_body TEXT NOT NULL DEFAULT '',
    html_body TEXT NOT NULL DEFAULT '',
    UNIQUE (account_id, message_key)
  );
  CREATE INDEX IF NOT EXISTS idx_mail_messages_rfc_id ON mail_messages (account_id, rfc_message_id);
  CREATE INDEX IF NOT EXISTS idx_mail_messages_thread ON mail_messages (thread_id, message_date);
  CREATE INDEX IF NOT EXISTS idx_mail_messages_date ON mail_messages (account_id, message_date DESC);
  CREATE INDEX IF NOT EXISTS idx_mail_messages_unread ON mail_messages (account_id, is_deleted, id) WHERE is_read = 0;

  CREATE TABLE IF NOT EXISTS mail_message_folders (
    message_id TEXT NOT NULL REFERENCES mail_messages(id) ON DELETE CASCADE,
    folder_id TEXT NOT NULL REFERENCES mail_folders(id) ON DELETE CASCADE,
    uid INTEGER NOT NULL,
    flags_json TEXT NOT NULL DEFAULT '[]',
    modseq TEXT,
    last_seen_at TEXT NOT NULL,
    -- Where the user has put it, as long as the server doesn't know.
    moved_to TEXT REFERENCES mail_folders(id) ON DELETE SET NULL,
    PRIMARY KEY (folder_id, uid),
    UNIQUE (message_id, folder_id)
  );
  CREATE INDEX IF NOT EXISTS idx_mail_message_folders_message ON mail_message_folders (message_id);

  CREATE TABLE IF NOT EXISTS mail_attachments (
    id TEXT PRIMARY KEY,
    message_id TEXT NOT NULL REFERENCES mail_messages(id) ON DELETE CASCADE,
    content_id TEXT,
    filename TEXT NOT NULL,
    mime_type TEXT NOT NULL,
    size INTEGER NOT NULL DEFAULT 0,
    storage_path TEXT,
    checksum TEXT,
    inline INTEGER NOT NULL DEFAULT 0,
    omitted_reason TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_mail_attachments_message ON mail_attachments (message_id);

  CREATE TABLE IF NOT EXISTS mail_drafts (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE,
    mode TEXT NOT NULL DEFAULT 'new',
    in_reply_to TEXT,
    references_json TEXT NOT NULL DEFAULT '[]',
    thread_id TEXT,
    to_json TEXT NOT NULL DEFAULT '[]',
    cc_json TEXT NOT NULL DEFAULT '[]',
    bcc_json TEXT NOT NULL DEFAULT '[]',
    subject TEXT NOT NULL DEFAULT '',
    text_body TEXT NOT NULL DEFAULT '',
    html_body TEXT NOT NULL DEFAULT '',
    forwarded_html TEXT NOT NULL DEFAULT '',
    attachments_json TEXT NOT NULL DEFAULT '[]',
    created_by TEXT NOT NULL DEFAULT 'user',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_mail_drafts_account ON mail_drafts (account_id, updated_at DESC);

  CREATE TABLE IF NOT EXISTS mail_outbox (
    id TEXT PRIMARY KEY,
    draft_id TEXT REFERENCES mail_drafts(id) ON DELETE SET NULL,
    draft_key TEXT,
    account_id TEXT NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE,
    rfc_message_id TEXT NOT NULL,
    subject TEXT NOT NULL DEFAULT '',
    raw_mime BLOB NOT NULL,
    envelope_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'queued',
    provider_id TEXT,
    error TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT,
    sent_append_status TEXT NOT NULL DEFAULT 'pending',
    sent_append_error TEXT,
    -- When the draft was last changed that it was made of; null when nobody knows.
    draft_version TEXT,
    -- The end of the program has ended its last attempt, and the user doesn't know it yet.
    is_cut_off INTEGER NOT NULL DEFAULT 0,
    -- Those that had its agent write it.
    triggers_json TEXT NOT NULL DEFAULT '[]',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    sent_at TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_mail_outbox_message ON mail_outbox (account_id, rfc_message_id);
  CREATE INDEX IF NOT EXISTS idx_mail_outbox_status ON mail_outbox (status, next_attempt_at);

  CREATE TABLE IF NOT EXISTS mail_send_attempts (
    id TEXT PRIMARY KEY,
    outbox_id TEXT NOT NULL REFERENCES mail_outbox(id) ON DELETE CASCADE,
    attempt INTEGER NOT NULL,
    stage TEXT NOT NULL,
    status TEXT NOT NULL,
    error TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_mail_send_attempts_outbox ON mail_send_attempts (outbox_id, attempt);

  CREATE TABLE IF NOT EXISTS mail_operations (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES mail_accounts(id) ON DELETE CASCADE,
    type TEXT NOT NULL,
    payload_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'queued',
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_mail_operations_status ON mail_operations (status, created_at);

  -- Refers to the messages by their row number, so the file must never be vacuumed.
  CREATE VIRTUAL TABLE IF NOT EXISTS mail_fts USING fts5 (
    subject, text_body, addresses, content = 'mail_messages', content_rowid = 'rowid'
  );
  CREATE TRIGGER IF NOT EXISTS mail_messages_ai AFTER INSERT ON mail_messages BEGIN
    INSERT INTO mail_fts (rowid, subject, text_body, addresses)
    VALUES (new.rowid, new.subject, new.text_body, new.addresses);
  END;
  CREATE TRIGGER IF NOT EXISTS mail_messages_ad AFTER DELETE ON mail_messages BEGIN
    INSERT INTO mail_fts (mail_fts, rowid, subject, text_body, addresses)
    VALUES ('delete', old.rowid, old.subject, old.text_body, old.addresses);
  END;
  -- A mark or a thread changes often, and the indexed text hardly ever.
  CREATE TRIGGER IF NOT EXISTS mail_messages_au AFTER UPDATE OF subject, text_body, addresses ON mail_messages BEGIN
    INSERT INTO mail_fts (mail_fts, rowid, subject, text_body, addresses)
    VALUES ('delete', old.rowid, old.subject, old.text_body, old.addresses);
    INSERT INTO mail_fts (rowid, subject, text_body, addresses)
    VALUES (new.rowid, new.subject, new.text_body, new.addresses);
  END;
`;

export const LATER_INDEXES = `
  CREATE UNIQUE INDEX IF NOT EXISTS idx_mail_message_folders_message_folder
    ON mail_message_folders (message_id, folder_id);
  CREATE INDEX IF NOT EXISTS idx_mail_outbox_draft_key ON mail_outbox (draft_key);
`;

/** Where the user sees each message. */
export const VIEWS = `
  CREATE VIEW IF NOT EXISTS mail_places AS
    SELECT message_id, coalesce(moved_to, folder_id) AS folder_id FROM mail_message_folders;
`;
