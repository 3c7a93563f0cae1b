import { shallowReactive } from 'vue';
import { api } from '../../shared/api/index.ts';
import { paced } from '../../shared/live/paced.ts';

const PAUSE_MS = 500;
const RETRY_MS = 5000;

/** What the rows of other tables are called that this one names; a table is read when it is first asked for. */
export function linkTitles() {
  const titles = shallowReactive(new Map<string, Record<string, string>>());
  const asked = new Set<string>();
  const unread = new Set<string>();

  const readUnread = paced(async () => {
    const ids = [...unread];
    unread.clear();
    await Promise.all(ids.map(read));
  }, PAUSE_MS);

  async function read(tableId: string): Promise<void> {
    try {
      const { titles: now } = await api.getMapRowTitles(tableId);
      // Most changes of a table don't touch them, and whoever chooses among thousands isn't disturbed.
      if (JSON.stringify(now) !== JSON.stringify(titles.get(tableId))) titles.set(tableId, now);
    } catch {
      unread.add(tableId);
      setTimeout(readUnread, RETRY_MS);
    }
  }

  /** Undefined while nobody knows. */
  function titlesOf(tableId: string): Record<string, string> | undefined {
    if (!asked.has(tableId)) {
      asked.add(tableId);
      unread.add(tableId);
      readUnread();
    }
    return titles.get(tableId);
  }

  /** A table has changed, or all may have. */
  function refresh(tableId?: string): void {
    const changed = tableId ? [tableId].filter(id => asked.has(id)) : [...asked];
    if (changed.length === 0) return;
    for (const id of changed) unread.add(id);
    readUnread();
  }

  return { titlesOf, refresh };
}
