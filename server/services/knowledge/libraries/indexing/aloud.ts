import { setTimeout as sleep } from 'node:timers/promises';
import { broadcast } from '../../../../events/sse.ts';
import type { IndexRun, IndexStep } from '../../../../shared/records/libraries.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { existingLibrary } from '../manage.ts';
import { indexChanges } from './libraries.ts';
import { inTurn, progressOfRuns } from './runs.ts';

/** The page draws the last progress before it hears of the end. */
const PAUSE_BEFORE_END_MS = 500;

/** Indexes what is new or was changed; whoever looks at the library sees how far it is, and how it ends. */
export function autoIndexAloud(libraryId: string): Promise<IndexRun> {
  existingLibrary(libraryId);
  return inTurn(libraryId, async signal => {
    progressOfRuns.set(libraryId, { percent: 0, message: '' });
    broadcast('library_auto_index_started', { libraryId });
    const report = (percent: number, message: string, step?: IndexStep) => {
      progressOfRuns.set(libraryId, { percent, message, step });
      const timestamp = new Date().toISOString();
      broadcast('library_auto_index_progress', { libraryId, percent, message, step, timestamp });
    };
    try {
      const result = await indexChanges(libraryId, { report, signal });
      await sleep(PAUSE_BEFORE_END_MS);
      progressOfRuns.delete(libraryId);
      broadcast('library_auto_index_completed', { libraryId, result });
      return result;
    } catch (cause) {
      progressOfRuns.delete(libraryId);
      // The library was deleted, or the backend ends.
      if (signal.aborted) throw cause;
      const { message } = cause as Error;
      broadcast('library_auto_index_failed', { libraryId, error: message });
      throw new Refusal(502, message, { cause });
    }
  });
}
