import type { ImapFlow } from 'imapflow';
import { DEFAULT_LIMITS } from '../mime/parse.ts';
import { Intake, type Target } from './intake.ts';
import type { ServerCopy } from './messages.ts';
import type { SyncContext } from './syncFolder.ts';

const BATCH_SIZE = 20;

/** Downloads and stores messages that a folder has and the database doesn't. */
export async function fetchNew(
  context: SyncContext,
  client: ImapFlow,
  target: Target,
  fresh: ServerCopy[],
): Promise<void> {
  if (fresh.length === 0) return;
  const intake = new Intake(context, target);
  try {
    for (const { uids, query } of batches(fresh)) {
      // Nothing else can be asked of the server in this loop.
      for await (const message of client.fetch(uids, query, { uid: true })) {
        const copy = target.listing.get(message.uid);
        if (copy) await intake.add(message, copy);
      }
      await context.onStored();
    }
  } finally {
    await intake.finish();
  }
}

/** What is too large is asked for without its source. */
function batches(fresh: ServerCopy[]) {
  const maxLength = DEFAULT_LIMITS.messageBytes;
  const sorted = fresh.toSorted((a, b) => a.uid - b.uid);
  return [true, false].flatMap(isWhole => {
    const uids = sorted.filter(({ size }) => size <= maxLength === isWhole).map(({ uid }) => uid);
    const query = {
      uid: true,
      envelope: true,
      internalDate: true,
      ...(isWhole && { source: { start: 0, maxLength } }),
    };
    return Array.from({ length: Math.ceil(uids.length / BATCH_SIZE) }, (_, index) => ({
      uids: uids.slice(index * BATCH_SIZE, (index + 1) * BATCH_SIZE),
      query,
    }));
  });
}
