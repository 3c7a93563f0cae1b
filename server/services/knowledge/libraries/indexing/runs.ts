import { Lines } from '../../../../shared/lines.ts';

const lines = new Lines();
const endings = new Map<string, AbortController>();

/** Works on the files of a library when nobody else does. The signal says that there is nothing more to do. */
export function inTurn<Result>(
  libraryId: string,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const { signal } = endings.get(libraryId) ?? endOf(libraryId);
  return lines.run(libraryId, async () => {
    signal.throwIfAborted();
    return work(signal);
  });
}

function endOf(libraryId: string): AbortController {
  const ending = new AbortController();
  endings.set(libraryId, ending);
  return ending;
}

/** Ends what works on a library and what waits for its turn; of all libraries when none is named. */
export function endRuns(reason: Error, libraryId?: string): void {
  for (const [id, ending] of [...endings]) {
    if (libraryId !== undefined && id !== libraryId) continue;
    endings.delete(id);
    ending.abort(reason);
  }
}
