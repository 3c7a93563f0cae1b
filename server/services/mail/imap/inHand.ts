import type { MailDatabase } from '../database/index.ts';

/**
 * The messages that the user has done something to. Until the server knows of it, what it says of them is old: it would
 * undo the user's mark, or take a message that is being moved for a lost one.
 */
export class MessagesInHand {
  readonly #store: MailDatabase;
  /** What the server has heard of since it was last asked about everything. */
  readonly #arrived = new Map<string, Set<string>>();

  constructor(store: MailDatabase) {
    this.#store = store;
  }

  readonly has = (messageId: string): boolean =>
    this.#arrived.values().some(messages => messages.has(messageId)) ||
    this.#store.get(
      `SELECT 1 FROM mail_operations, json_each(payload_json, '$.messageIds')
       WHERE status IN ('queued', 'applying') AND value = ?`,
      messageId,
    ) !== undefined;

  /** The server knows; but a run that has begun may have asked it before. */
  arrived(accountId: string, messageIds: string[]): void {
    const arrived = this.#arrived.get(accountId) ?? new Set();
    this.#arrived.set(accountId, arrived.union(new Set(messageIds)));
  }

  /** What is read from now on is up to date. */
  runBegins(accountId: string): void {
    this.#arrived.delete(accountId);
  }
}
