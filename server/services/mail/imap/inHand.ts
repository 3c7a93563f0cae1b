/**
 * The messages that the user has just done something to. Until the server knows of it, what it says of them is old:
 * it would undo the user's mark, or take a message that is being moved for a lost one.
 */
export class MessagesInHand {
  readonly #holds = new Map<string, number>();
  readonly #arrived = new Map<string, string[]>();

  readonly has = (messageId: string): boolean => this.#holds.has(messageId);

  take(messageIds: string[]): void {
    for (const id of messageIds) this.#holds.set(id, (this.#holds.get(id) ?? 0) + 1);
  }

  letGo(messageIds: string[]): void {
    for (const id of messageIds) {
      const holds = (this.#holds.get(id) ?? 0) - 1;
      if (holds > 0) this.#holds.set(id, holds);
      else this.#holds.delete(id);
    }
  }

  /** The server knows; but a run that has begun may have asked it before. */
  arrived(accountId: string, messageIds: string[]): void {
    this.#arrived.set(accountId, [...(this.#arrived.get(accountId) ?? []), ...messageIds]);
  }

  /** What is read from now on is up to date. */
  runBegins(accountId: string): void {
    this.letGo(this.#arrived.get(accountId) ?? []);
    this.#arrived.delete(accountId);
  }
}
