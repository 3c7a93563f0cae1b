import { Lines } from '../../../../shared/lines.ts';
import type { IndexProgress } from '../../../../shared/records/libraries.ts';

const lines = new Lines();
const endings = new Map<string, AbortController>();

/** How far the runs are that the page hears of, by their library: it may be opened in the middle of one. */
export const progressOfRuns = new Map<string, IndexProgress>();

/** Works on the files of a library when no other run does. The signal says that there is nothing more to do. */
export function inTurn<Result>(
  libraryId: string,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const signal = endOf(libraryId);
  return lines.run(libraryId, async () => {
    signal.throwIfAborted();
    return work(signal);
  });
}

/** Aborts when all work on a library ends. */
export function endOf(libraryId: string): AbortSignal {
  const ending = endings.get(libraryId) ?? new AbortController();
  endings.set(libraryId, ending);
  return ending.signal;
}

/** Ends what works on a library and what waits for its turn; of all libraries when none is named. */
export function endRuns(reason: Error, libraryId?: string): void {
  for (const [id, ending] of [...endings]) {
    if (libraryId !== undefined && id !== libraryId) continue;
    endings.delete(id);
    ending.abort(reason);
  }
}
