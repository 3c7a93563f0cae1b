import { shallowReactive } from 'vue';
import type { IndexProgress, Library } from '../../../server/shared/records/libraries.ts';

const START: IndexProgress = { percent: 0, message: '' };

/** The indexing runs that the page knows of, and how far they are. What is told of one after its end comes too late. */
export function followIndexRuns(currentId: () => string | null) {
  /** Those that are shown, by their library. */
  const runs = shallowReactive(new Map<string, IndexProgress>());
  /** Libraries whose latest run has ended. */
  const ended = new Set<string>();
  /** How many runs have begun in each library. */
  const begun = new Map<string, number>();
  const countOf = (id: string) => begun.get(id) ?? 0;

  function show(id: string, progress: IndexProgress): void {
    if (id === currentId() || runs.has(id)) runs.set(id, progress);
  }

  function end(id: string): void {
    ended.add(id);
    runs.delete(id);
  }

  return {
    runs,
    end,
    begin(id: string): void {
      begun.set(id, countOf(id) + 1);
      ended.delete(id);
      show(id, START);
    },
    goOn(id: string, progress: IndexProgress): void {
      if (!ended.has(id)) show(id, progress);
    },
    /** Takes up what went on before the page was there. */
    join(libraries: Library[]): void {
      for (const { id, indexing } of libraries) {
        if (indexing && !ended.has(id) && !runs.has(id)) runs.set(id, indexing);
      }
    },
    /** Shows the run that a request of this page starts from the first moment on. */
    async during<Answer>(id: string, request: () => Promise<Answer>): Promise<Answer> {
      const before = countOf(id);
      show(id, START);
      try {
        return await request();
      } finally {
        // The answer comes after the news of the end; by then the next run may have begun.
        if (countOf(id) <= before + 1) end(id);
      }
    },
    /** For a library that the user turns to: a later run of it shows again. */
    expect: (id: string) => void ended.delete(id),
    forgetAll(): void {
      runs.clear();
      ended.clear();
    },
  };
}
