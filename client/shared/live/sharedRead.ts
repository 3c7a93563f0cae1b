interface SharedRead {
  (): Promise<void>;
  /** Ends with the read that is under way, however that ends: an answer may be older than a live event that comes now. */
  settled: () => Promise<void>;
}

/**
 * Makes a read that may be asked for at any time, as by every live event of a burst. One runs at a time, and whoever
 * asks meanwhile shares the next: `take` never gets an answer that is older than the last question. Everybody waits
 * until there is such an answer, or until the last try has failed.
 */
export function sharedRead<Answer>(read: () => Promise<Answer>, take: (answer: Answer) => void): SharedRead {
  let running: Promise<void> | null = null;
  let isAskedAgain = false;

  async function run(): Promise<void> {
    try {
      for (;;) {
        isAskedAgain = false;
        try {
          const answer = await read();
          if (!isAskedAgain) return take(answer);
        } catch (error) {
          if (!isAskedAgain) throw error;
        }
      }
    } finally {
      running = null;
    }
  }

  const ask = () => {
    isAskedAgain = true;
    running ??= run();
    return running;
  };
  return Object.assign(ask, { settled: async () => running?.catch(() => {}) });
}
