import type { ImapFlow } from 'imapflow';
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { unlessAborted } from '../../../shared/unlessAborted.ts';
import { accountRow } from '../accounts/accountRow.ts';
import { failureCode } from '../connections/failures.ts';
import { accountAuth } from '../connections/login.ts';
import type { AccountRow } from '../database/rows.ts';
import type { MailBase } from '../types.ts';

const LOGOUT_TIMEOUT_MS = 5000;
/** Of all that comes before the first piece of work. */
const LOGIN_TIMEOUT_MS = 40_000;

/** The open IMAP connections; each serves one piece of work. */
export class Connections {
  readonly #mail: MailBase;
  readonly #loginTimeoutMs: number;
  readonly #open = new Map<ImapFlow, string>();
  /** The accounts that get no connection now. */
  readonly #closed = new Set<string>();
  #isStopped = false;

  constructor(mail: MailBase, loginTimeoutMs = LOGIN_TIMEOUT_MS) {
    this.#mail = mail;
    this.#loginTimeoutMs = loginTimeoutMs;
  }

  /** Does something on a connection of its own, which is closed whatever comes of it. */
  async use<Result>(accountId: string, work: (client: ImapFlow) => Promise<Result>): Promise<Result> {
    const client = await this.#connect(accountRow(this.#mail.store, accountId));
    try {
      return await work(client);
    } finally {
      await this.#close(client);
    }
  }

  /** Closes what is open for an account, and opens nothing new for it until `whileClosed` has ended. */
  async shut(accountId: string, whileClosed: () => Promise<unknown>): Promise<void> {
    this.#closed.add(accountId);
    for (const [client, owner] of this.#open) if (owner === accountId) client.close();
    try {
      await whileClosed();
    } finally {
      this.#closed.delete(accountId);
    }
  }

  /** Whether an account gets no connection now; what fails meanwhile is nobody's fault. */
  isShut(accountId: string): boolean {
    return this.#isStopped || this.#closed.has(accountId);
  }

  /** Closes everything for good. */
  stop(): void {
    this.#isStopped = true;
    for (const client of this.#open.keys()) client.close();
  }

  async #connect(account: AccountRow): Promise<ImapFlow> {
    const { imap_host: host, imap_port: port, imap_security: security } = account;
    const auth = accountAuth(account, this.#mail.secrets);
    const [{ ImapFlow }, proxy] = await Promise.all([
      import('imapflow'),
      this.#mail.proxy.resolve(host, port),
    ]);
    if (this.isShut(account.id)) throw new Refusal(503, t('mail.unavailable'));
    const client = new ImapFlow({
      host,
      port,
      auth,
      ...(proxy && { proxy }),
      secure: security === 'tls',
      doSTARTTLS: security === 'starttls',
      disableAutoIdle: true,
      logger: false,
      connectionTimeout: 15_000,
      greetingTimeout: 15_000,
      socketTimeout: 60_000,
    });
    client.on('error', error => {
      const code = failureCode(error) ?? 'UNKNOWN';
      console.warn(`[IMAP] 连接错误 account=${account.id} code=${code}，交由现有重试流程处理`);
    });
    this.#open.set(client, account.id);
    try {
      // A server that goes on talking is never silent, and may still never let anybody in.
      await unlessAborted(client.connect(), AbortSignal.timeout(this.#loginTimeoutMs));
    } catch (error) {
      client.close();
      this.#open.delete(client);
      throw error;
    }
    return client;
  }

  async #close(client: ImapFlow): Promise<void> {
    try {
      // A server that says nothing more keeps nobody waiting.
      await unlessAborted(client.logout(), AbortSignal.timeout(LOGOUT_TIMEOUT_MS));
    } catch {
      client.close();
    }
    this.#open.delete(client);
  }
}
