interface SharedRead {
  (): Promise<void>;
  /**
   * Ends with the read that is under way, however that ends: its answer may be older than a live event that comes now.
   * Answers whether it is; if somebody has asked again since, the event is in the newest answer, and may be outdated.
   */
  settled: () => Promise<boolean>;
}

/**
 * Makes a read that may be asked for at any time, as by every live event of a burst. One runs at a time, and whoever
 * asks meanwhile shares the next: `take` never gets an answer that is older than the last question. Everybody waits
 * until there is such an answer, or until the last try has failed.
 */
export function sharedRead<Answer>(read: () => Promise<Answer>, take: (answer: Answer) => void): SharedRead {
  let running: Promise<void> | null = null;
  let questions = 0;
  /** The last question that was answered. */
  let answered = 0;

  async function run(): Promise<void> {
    try {
      for (;;) {
        const question = questions;
        try {
          const answer = await read();
          if (question !== questions) continue;
          answered = question;
          return take(answer);
        } catch (error) {
          if (question === questions) throw error;
        }
      }
    } finally {
      running = null;
    }
  }

  const ask = () => {
    questions++;
    running ??= run();
    return running;
  };
  const settled = async () => {
    const before = questions;
    await running?.catch(() => {});
    return answered <= before;
  };
  return Object.assign(ask, { settled });
}
