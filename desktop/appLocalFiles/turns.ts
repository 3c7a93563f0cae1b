import { LocalFileFault } from './faults.ts';

const MAX_READS = 2;

/** Keeps a document from asking its user two things at once, and from filling the memory. */
export function createTurns() {
  /** What each document has going on that its user sees. */
  const open = new Map<string, AbortController>();
  const reads = new Map<string, number>();

  return {
    /** What the work has waited for counts only if `stillWanted` passes: the page may have closed meanwhile. */
    async alone<Result>(
      owner: string,
      work: (signal: AbortSignal, stillWanted: () => void) => Promise<Result>,
    ): Promise<Result> {
      if (open.has(owner)) throw new LocalFileFault('busy');
      const controller = new AbortController();
      const stillWanted = () => {
        if (controller.signal.aborted) throw new LocalFileFault('pageClosed');
      };
      open.set(owner, controller);
      try {
        const result = await work(controller.signal, stillWanted);
        stillWanted();
        return result;
      } finally {
        open.delete(owner);
      }
    },

    async read<Result>(owner: string, work: () => Promise<Result>): Promise<Result> {
      const running = reads.get(owner) ?? 0;
      if (running >= MAX_READS) throw new LocalFileFault('tooManyReads');
      reads.set(owner, running + 1);
      try {
        return await work();
      } finally {
        const left = reads.get(owner)! - 1;
        if (left > 0) reads.set(owner, left);
        else reads.delete(owner);
      }
    },

    /** The document is gone: nobody waits for what its user is being asked. */
    cancel: (owner: string) => open.get(owner)?.abort(),
  };
}
