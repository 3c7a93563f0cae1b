/**
 * Work that many events ask for: it begins at once, and then no sooner than some time after the last one has ended.
 * Whoever asks in between is served by the next, so that the last word is always heard.
 */
export function paced(work: () => Promise<unknown>, pauseMs: number): () => void {
  let isBusy = false;
  let isAskedAgain = false;

  async function run(): Promise<void> {
    isBusy = true;
    do {
      isAskedAgain = false;
      await work().catch(() => {});
      await new Promise(resolve => setTimeout(resolve, pauseMs));
    } while (isAskedAgain);
    isBusy = false;
  }

  return () => {
    isAskedAgain = true;
    if (!isBusy) void run();
  };
}
