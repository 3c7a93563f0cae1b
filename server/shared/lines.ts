/** Runs what has the same key one after another, each whatever became of the one before it. */
export class Lines {
  readonly #ends = new Map<string, Promise<unknown>>();

  run<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const own = (this.#ends.get(key) ?? Promise.resolve()).then(work, work);
    this.#ends.set(key, own);
    const leave = () => {
      if (this.#ends.get(key) === own) this.#ends.delete(key);
    };
    own.then(leave, leave);
    return own;
  }

  isBusy(key: string): boolean {
    return this.#ends.has(key);
  }

  /** Waits until one line has ended, or all of them. */
  async ended(key?: string): Promise<void> {
    const open = () => [...this.#ends].filter(([name]) => key === undefined || name === key);
    for (let lines = open(); lines.length > 0; lines = open()) {
      await Promise.allSettled(lines.map(([, end]) => end));
    }
  }
}
