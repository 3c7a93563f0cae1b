import type { Lines } from '../../shared/lines.ts';
import type { MailAddress, MailOperation } from '../../shared/records/mail.ts';
import type { ProxyResolver } from './connections/proxy.ts';
import type { MailSecrets } from './connections/secrets.ts';
import type { MailDatabase } from './database/index.ts';
import type { AccountRow, OutboxRow } from './database/rows.ts';
import type { MailHelper } from './helper/index.ts';

/** What every connection to a mail server needs. */
export interface MailBase {
  store: MailDatabase;
  secrets: MailSecrets;
  proxy: ProxyResolver;
  helper: MailHelper;
}

/** The running mail workbench; what it can do are functions that take it first. */
export interface MailService extends MailBase {
  imap: ImapService;
  outbox: OutboxService;
  /** One line for each draft: two sends of it never make two messages. */
  draftSends: Lines;
  /** What the user has done, on its way to the servers: one line for each account. */
  operations: Lines;
}

/** Keeps the database in step with the servers, and brings there what the user does. */
export interface ImapService {
  /** Watches every enabled account. */
  start: () => void;
  /** Ends every watcher and connection. */
  stop: () => Promise<void>;
  watch: (accountId: string) => void;
  /** Ends the account's watcher and closes its connections; what runs on them fails. */
  unwatch: (accountId: string) => Promise<void>;
  /** Logs in once, and out again. */
  testAccount: (accountId: string) => Promise<void>;
  /** Answers the ids of the folders that were synchronised. */
  syncAccount: (accountId: string) => Promise<{ folders: string[] }>;
  /**
   * Brings a stored action to the server. What no attempt can bring to an end fails as a `HopelessAction`, and what the
   * server refuses as a `RefusedAction`.
   */
  applyOperation: (operation: MailOperation) => Promise<void>;
  /** Puts a sent message into the Sent folder, unless one with its Message-ID is there. */
  appendToSent: (accountId: string, raw: Buffer) => Promise<void>;
  /** The UIDs of the messages in the Sent folder with this Message-ID. */
  findInSent: (accountId: string, rfcMessageId: string) => Promise<number[]>;
}

/** The only road to SMTP. */
export interface OutboxService {
  /** Stores the finished message with its Message-ID before any of it goes out. */
  enqueue: (message: OutgoingMessage) => Promise<OutboxRow>;
  get: (outboxId: string) => OutboxRow;
  send: (outboxId: string) => Promise<OutboxRow>;
  retry: (outboxId: string) => Promise<OutboxRow>;
  /** Looks for a message whose fate is in doubt in the Sent folder. */
  reconcile: (outboxId: string) => Promise<OutboxRow & { found: boolean }>;
  resolveUncertain: (outboxId: string, outcome: unknown) => Promise<OutboxRow>;
  storeSent: (outboxId: string) => Promise<OutboxRow>;
  /** Logs in once without sending anything. */
  testAccount: (accountId: string) => Promise<void>;
  /** What was on its way when the backend ended may have arrived. Answers how many there were. */
  recoverInterrupted: () => number;
  /** Closes the open connections and waits until every send has an outcome. */
  stop: () => Promise<void>;
}

export interface OutgoingMessage {
  account: AccountRow;
  draft: {
    id: string;
    /** When it was last changed. */
    version?: string;
    subject: string;
    textBody: string;
    htmlBody: string;
    inReplyTo: string | null;
    references: string[];
  };
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  attachments?: { filename: string; contentType: string; content: Buffer; cid?: string }[];
  /** A failed item of the same draft, which keeps its id and its Message-ID. */
  existing?: OutboxRow;
}
