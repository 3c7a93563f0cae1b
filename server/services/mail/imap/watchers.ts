import { setTimeout as sleep } from 'node:timers/promises';
import { isRefusedLogin } from '../connections/failures.ts';
import type { MailDatabase } from '../database/index.ts';
import type { Connections } from './connections.ts';
import { hasNews } from './news.ts';

/** Providers lock accounts after a few wrong passwords. */
const REFUSED_LOGIN_PAUSE_MS = 60 * 60 * 1000;

/** How often in a row an account is read again without a pause; some servers always tell of something new. */
const MAX_HASTE = 3;

interface WatcherOptions {
  store: MailDatabase;
  connections: Connections;
  sync: (accountId: string) => Promise<unknown>;
  /** The longest wait for news, and between attempts. */
  pollIntervalMs: number;
}

interface Watcher {
  end: AbortController;
  /** Ends the present pause. */
  wake: () => void;
  /** How often it has just gone on without waiting. */
  haste: number;
  loop: Promise<void>;
}

/** Keeps every enabled account in step: fetches mail, waits for news, and fetches again. */
export class Watchers {
  readonly #options: WatcherOptions;
  readonly #running = new Map<string, Watcher>();

  constructor(options: WatcherOptions) {
    this.#options = options;
  }

  watch(accountId: string): void {
    if (this.#running.has(accountId)) return;
    const end = new AbortController();
    const watcher: Watcher = { end, wake: () => {}, haste: 0, loop: Promise.resolve() };
    this.#running.set(accountId, watcher);
    watcher.loop = this.#run(accountId, watcher)
      .catch(error => console.error(`[IMAP] ${accountId} is no longer watched:`, error))
      .finally(() => this.#running.delete(accountId));
  }

  /** Has a watcher that pauses after a failure try again now. */
  wake(accountId: string): void {
    this.#running.get(accountId)?.wake();
  }

  async unwatch(accountId: string): Promise<void> {
    const watcher = this.#running.get(accountId);
    watcher?.end.abort();
    await watcher?.loop;
  }

  async stop(): Promise<void> {
    await Promise.all([...this.#running.keys()].map(accountId => this.unwatch(accountId)));
  }

  async #run(accountId: string, watcher: Watcher): Promise<void> {
    const { signal } = watcher.end;
    const { sync, pollIntervalMs } = this.#options;
    let failures = 0;
    while (!signal.aborted && this.#isEnabled(accountId)) {
      try {
        await sync(accountId);
        await this.#awaitNews(accountId, watcher);
        failures = 0;
      } catch (error) {
        failures += 1;
        const pause = Math.min(pollIntervalMs, 1000 * 2 ** failures);
        await this.#pause(watcher, isRefusedLogin(error) ? REFUSED_LOGIN_PAUSE_MS : pause);
      }
    }
  }

  #isEnabled(accountId: string): boolean {
    const sql = 'SELECT enabled FROM mail_accounts WHERE id = ?';
    return this.#options.store.get<{ enabled: number }>(sql, accountId)?.enabled === 1;
  }

  async #pause(watcher: Watcher, ms: number): Promise<void> {
    const woken = new AbortController();
    watcher.wake = () => woken.abort();
    await delay(ms, AbortSignal.any([woken.signal, watcher.end.signal]));
    watcher.wake = () => {};
  }

  /** Ends as soon as the inbox changes, and after the interval at the latest: a notice may get lost. */
  async #awaitNews(accountId: string, watcher: Watcher): Promise<void> {
    const { store, connections, pollIntervalMs } = this.#options;
    const { signal } = watcher.end;
    const hasWaited = await connections.use(accountId, async client => {
      if (!client.capabilities.has('IDLE')) return false;
      const lock = await client.getMailboxLock('INBOX');
      const news = new AbortController();
      for (const event of ['exists', 'expunge', 'flags'] as const) client.once(event, () => news.abort());
      const lost = Promise.withResolvers<never>();
      client.once('close', () => lost.reject(new Error('The connection was lost')));
      try {
        if (watcher.haste < MAX_HASTE && (await hasNews(store, client, accountId))) {
          watcher.haste += 1;
          return true;
        }
        watcher.haste = 0;
        client.idle().catch(lost.reject);
        await Promise.race([delay(pollIntervalMs, AbortSignal.any([news.signal, signal])), lost.promise]);
      } finally {
        news.abort();
        lost.promise.catch(() => {});
        lock.release();
      }
      return true;
    });
    if (!hasWaited) await delay(pollIntervalMs, signal);
  }
}

async function delay(ms: number, signal: AbortSignal): Promise<void> {
  await sleep(ms, undefined, { signal, ref: false }).catch(() => {});
}
