/*
 * Lets agents search mail, read messages page by page and export attachments, all from what is
 * stored on this computer. An account takes part only if its agent_read is 1. Reading and
 * exporting pass through openAccount first and then make sure that the message or attachment
 * belongs to that account. A search yields the account and message ids that reading asks for, and
 * its cursor leads to the next page.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { t } from '../../i18n/index.ts';
import type {
  MailAddress,
  MailFolder,
  MailMessageHead,
  MailThreadSummary,
} from '../../shared/records/mail.ts';
import { Refusal } from '../../shared/refusal.ts';
import { rename } from '../../shared/rename.ts';
import { attachmentPath } from './attachments.ts';
import type { AccountRow, FolderRow, MessageRow } from './database/rows.ts';
import { findMessage } from './messages/findMessage.ts';
import { listThreads } from './messages/index.ts';
import { readMessages } from './messages/read.ts';
import { storedList } from './storedList.ts';
import type { MailService } from './types.ts';

export interface AgentSearch {
  accountId?: string;
  folderId?: string;
  query?: string;
  cursor?: string;
  limit?: unknown;
}

interface FoundThread
  extends Pick<MailThreadSummary, 'accountId' | 'messageId' | 'subject' | 'from' | 'snippet'> {
  accountEmail: string;
  threadId: string;
  date: string;
  isRead: boolean;
  unreadCount: number;
  hasAttachments: boolean;
  folders: Pick<MailFolder, 'id' | 'name' | 'path' | 'specialUse'>[];
}

export interface AgentSearchResult {
  items: FoundThread[];
  /**
   * Goes into the cursor of the next search; null when there is no further page.
   */
  nextCursor: string | null;
  accountCount: number;
  /** Those that were searched: agents write from them, also before there is any mail. */
  accounts: Pick<FoundThread, 'accountId' | 'accountEmail'>[];
  /** Why there is nothing. */
  message?: string;
}

export interface AgentReadResult {
  message: MailMessageHead;
  /** The others of its thread, the oldest first: a search names the newest alone. */
  thread?: (Pick<MailMessageHead, 'from' | 'date'> & { messageId: string })[];
  untrustedContent: string;
  offset: number;
  nextOffset: number | null;
  /**
   * Says that the stored text itself was cut. Whether there is another page to read is told by
   * nextOffset alone.
   */
  truncated: boolean;
}

/** An account that the user has opened to agents; it may be disabled. */
export function openAccount({ store }: MailService, accountId: string): AccountRow {
  const account = store.get<AccountRow>('SELECT * FROM mail_accounts WHERE id = ?', accountId);
  if (!account) {
    // An unknown id is answered with the accounts that can be used, so that the agent can choose
    // one. An account that exists but is closed gets a different refusal below.
    const open = store.all<AccountRow>('SELECT * FROM mail_accounts WHERE agent_read = 1');
    const accounts = open.map(({ id, email }) => `${id} (${email})`).join(', ');
    throw new Refusal(404, accounts ? t('mail.agent.noAccount', { accounts }) : t('mail.agent.noAccounts'));
  }
  if (account.agent_read !== 1) throw new Refusal(400, t('mail.agent.closed'));
  return account;
}

export function hasOpenAccounts({ store }: MailService): boolean {
  return store.get('SELECT 1 FROM mail_accounts WHERE agent_read = 1 LIMIT 1') !== undefined;
}

/** A disabled account gets no mail. */
export function tellsNews({ store }: MailService, accountId: string | null): boolean {
  // Without an account id, COALESCE compares id with itself, so one open and enabled account is
  // enough.
  const sql =
    'SELECT 1 FROM mail_accounts WHERE agent_read = 1 AND enabled = 1 AND id = COALESCE(?, id) LIMIT 1';
  return store.get(sql, accountId) !== undefined;
}

/** Looks through the mail on this computer; nothing is marked as read. */
export async function agentSearch(mail: MailService, search: AgentSearch): Promise<AgentSearchResult> {
  const { accountId, folderId, query, cursor, limit } = search;
  // A disabled account is searched only when it is named; a search through all of them leaves it
  // out.
  const accounts = accountId
    ? [openAccount(mail, accountId)]
    : mail.store.all<AccountRow>('SELECT * FROM mail_accounts WHERE enabled = 1 AND agent_read = 1');
  const emails = new Map(accounts.map(({ id, email }) => [id, email]));
  // With no open account the check is skipped, so that the answer says just that instead of
  // complaining about the folder.
  if (folderId && accounts.length > 0) {
    const folder = mail.store.get<FolderRow>('SELECT account_id FROM mail_folders WHERE id = ?', folderId);
    // A folder of an account outside this search is refused like one that does not exist.
    if (!folder || !emails.has(folder.account_id)) throw new Refusal(400, t('mail.agent.noFolder'));
  }
  const page = await listThreads(mail, {
    accountIds: [...emails.keys()],
    folderId,
    query,
    cursor,
    limit: clamp(limit, 20, 1, 50),
  });
  const items = page.items.map(thread => foundThread(mail, thread, emails.get(thread.accountId)!));
  const reason = accounts.length > 0 ? 'nothingFound' : 'noAccounts';
  return {
    items,
    nextCursor: page.nextCursor,
    accountCount: accounts.length,
    accounts: accounts.map(({ id, email }) => ({ accountId: id, accountEmail: email })),
    ...(items.length === 0 && { message: t(`mail.agent.${reason}`) }),
  };
}

function foundThread({ store }: MailService, thread: MailThreadSummary, accountEmail: string): FoundThread {
  const {
    id: threadId,
    accountId,
    messageId,
    subject,
    from,
    snippet,
    isRead,
    unreadCount,
    hasAttachments,
  } = thread;
  // Several messages of a thread may lie in the same folder: two in INBOX and one in Sent give two
  // folders, not three.
  const folders = store.all<FoundThread['folders'][number]>(
    `SELECT DISTINCT f.id, f.name, f.path, f.special_use AS specialUse FROM mail_folders f
     JOIN mail_places mf ON mf.folder_id = f.id
     JOIN mail_messages m ON m.id = mf.message_id WHERE m.thread_id = ? ORDER BY f.path`,
    threadId,
  );
  const date = thread.lastMessageAt;
  return {
    accountId,
    accountEmail,
    threadId,
    messageId,
    subject,
    from,
    snippet,
    date,
    isRead,
    unreadCount,
    hasAttachments,
    folders,
  };
}

/** One page of what a message says. */
export function agentRead(
  mail: MailService,
  request: { accountId: string; messageId: string; offset?: unknown; limit?: unknown },
): AgentReadResult {
  const account = openAccount(mail, request.accountId);
  const row = findMessage(mail.store, account.id, request.messageId);
  if (!row) throw new Refusal(400, t('mail.agent.noMessage'));
  const [message] = readMessages(mail.store, [row]);
  // Text and HTML are taken out of the head, or the answer would carry the whole body beside the
  // page asked for.
  const { text, html: _html, bodyTruncated, ...head } = message!;
  const content = text || head.snippet;
  // Anything that is not a number, and anything below zero, starts at the beginning; 12.7 becomes
  // 12.
  const offset = Math.max(Math.trunc(Number(request.offset)) || 0, 0);
  // A limit of 0 or an empty one means the default here, not the minimum. For 30,000 characters
  // without a limit, the pages start at 0, 12,000 and 24,000; the last would end at 36,000, so its
  // nextOffset is null.
  const end = offset + clamp(request.limit || undefined, 12_000, 100, 20_000);
  const others = mail.store.all<MessageRow>(
    'SELECT id, from_json, message_date FROM mail_messages WHERE thread_id = ? AND id <> ? ORDER BY message_date',
    row.thread_id,
    row.id,
  );
  return {
    message: head,
    ...(others.length > 0 && {
      thread: others.map(({ id, from_json, message_date: date }) => ({
        messageId: id,
        from: storedList<MailAddress>(from_json),
        date,
      })),
    }),
    untrustedContent: content.slice(offset, end),
    offset,
    nextOffset: end < content.length ? end : null,
    truncated: bodyTruncated,
  };
}

/** Copies an attachment to where agents may open files. It is never opened or run here. */
export async function agentExportAttachment(
  mail: MailService,
  { accountId, attachmentId }: { accountId: string; attachmentId: string },
): Promise<{ path: string; filename: string; size: number }> {
  const account = openAccount(mail, accountId);
  const attachment = attachmentPath(mail.store, attachmentId);
  // The attachment was looked up by its id alone, so this comparison is what keeps the attachments
  // of other accounts out of reach.
  if (attachment.row.account_id !== account.id) throw new Refusal(400, t('mail.agent.noAttachment'));
  const { id, filename, size } = attachment.row;
  const folder = join(mail.store.dataDir, 'exports', 'mail');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // The id keeps attachments of the same name apart, and a repeated export gets the same path.
  const path = join(folder, `${id}-${safeName(filename)}`);
  // Copied under a temporary name in the same folder and then renamed, so that a half-written copy
  // doesn't carry the final name.
  const temporary = join(folder, `.${randomUUID()}.tmp`);
  try {
    await copyFile(attachment.path, temporary);
    await rename(temporary, path);
  } finally {
    // After a successful rename there is nothing left to remove, and force keeps that from being
    // an error. After a failed copy this clears the remains.
    await rm(temporary, { force: true });
  }
  return { path, filename, size };
}

/** File systems take 255 bytes, 37 of which the id needs; the end of a name tells the most. */
const MAX_NAME_BYTES = 218;
/**
 * Counts characters, not bytes, so both limits are needed: 180 plain letters take 180 bytes, but
 * 180 times é takes 360 and is shortened to 109 characters.
 */
const MAX_NAME_LENGTH = 180;

export function safeName(filename: string): string {
  // Spreading splits by code points, so an emoji is not cut in half. Slicing from the end keeps
  // the file extension, and "a/b:c.pdf" becomes "a_b_c.pdf".
  const characters = [...filename.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')].slice(-MAX_NAME_LENGTH);
  while (Buffer.byteLength(characters.join('')) > MAX_NAME_BYTES) characters.shift();
  return characters.join('') || 'attachment';
}

function clamp(value: unknown, fallback: number, min: number, max: number): number {
  // Missing values and those that are not numbers give the fallback, the rest is cut to whole
  // numbers and kept in range. With 20, 1 and 50, "7.9" gives 7, "x" gives 20, 0 gives 1 and 500
  // gives 50.
  const number = Math.trunc(Number(value ?? fallback));
  return Math.min(Math.max(Number.isNaN(number) ? fallback : number, min), max);
}
