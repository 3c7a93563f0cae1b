import { type Ref, ref, shallowRef } from 'vue';
import type { MailThreadSummary } from '../../../server/shared/records/mail.ts';
import { api } from '../../shared/api/index.ts';
import type { ThreadFilter } from '../../shared/api/mail.ts';
import { newestOnly } from '../../shared/live/newest.ts';

const PAGE = 50;
const LARGEST_PAGE = 100;

/** The threads that are listed, page by page; `filter` says which, and `error` takes what went wrong. */
export function createThreadList(filter: () => ThreadFilter, error: Ref<string>) {
  const threads = shallowRef<MailThreadSummary[]>([]);
  const nextCursor = ref<string | null>(null);
  const isLoading = ref(false);
  const begin = newestOnly();
  /** There was news to read when the next page was asked for. */
  let isOutdated = false;
  let loading = Promise.resolve();

  function clear(): void {
    begin();
    isOutdated = false;
    isLoading.value = false;
    threads.value = [];
    nextCursor.value = null;
  }

  /** Reads the first page, or adds the next one. */
  function load({ append = false } = {}): Promise<void> {
    const isNewest = begin();
    isLoading.value = true;
    error.value = '';
    loading = (async () => {
      try {
        const cursor = append ? nextCursor.value : null;
        const page = await api.getMailThreads({ ...filter(), cursor, limit: PAGE });
        if (!isNewest()) return;
        threads.value = append ? withoutDoubles([...threads.value, ...page.items]) : page.items;
        nextCursor.value = page.nextCursor;
        isOutdated &&= append;
        if (isOutdated) void renew();
      } catch (failure) {
        if (isNewest()) error.value = (failure as Error).message;
      } finally {
        if (isNewest()) isLoading.value = false;
      }
    })();
    return loading;
  }

  /** Reads again what is listed, and leaves the user all the pages that they have loaded. */
  async function renew(): Promise<void> {
    while (isLoading.value) await loading;
    const isNewest = begin();
    isOutdated = true;
    const wanted = threads.value.length;
    let items: MailThreadSummary[] = [];
    let cursor: string | null = null;
    try {
      do {
        const limit = Math.min(LARGEST_PAGE, Math.max(PAGE, wanted - items.length));
        const page = await api.getMailThreads({ ...filter(), cursor, limit });
        if (!isNewest()) return;
        items = withoutDoubles([...items, ...page.items]);
        cursor = page.nextCursor;
      } while (cursor && items.length < wanted);
      threads.value = items;
      nextCursor.value = cursor;
      isOutdated = false;
      error.value = '';
    } catch (failure) {
      if (isNewest()) error.value = (failure as Error).message;
    }
  }

  return { threads, nextCursor, isLoading, clear, load, renew };
}

/** A thread that has had new mail between two pages is on both. */
function withoutDoubles(threads: MailThreadSummary[]): MailThreadSummary[] {
  return [...new Map(threads.map(thread => [thread.id, thread])).values()];
}
