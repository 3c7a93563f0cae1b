import { sseBus } from './liveEvents.ts';

const SAME_MS = 500;
const PAUSE_MS = 120;
/** A first synchronisation tells of changes without a pause, and whoever looks on wants to see them. */
const LONGEST_WAIT_MS = 3000;

/**
 * Calls back soon after something about mail has changed, once for a burst of changes. What has changed doesn't matter:
 * whoever follows reads anew what it shows. Answers what ends it.
 */
export function subscribeMailEvents(
  callback: () => void,
  bus: Pick<typeof sseBus, 'follow'> = sseBus,
  pauseMs = PAUSE_MS,
): () => void {
  let last = { key: '', at: Number.NEGATIVE_INFINITY };
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waitingSince = 0;

  function accept(key: string): void {
    const now = performance.now();
    if (key === last.key && now - last.at < SAME_MS) return;
    last = { key, at: now };
    if (timer) clearTimeout(timer);
    else waitingSince = now;
    const left = Math.max(0, waitingSince + LONGEST_WAIT_MS - now);
    timer = setTimeout(tell, Math.min(pauseMs, left));
  }

  function tell(): void {
    timer = undefined;
    callback();
  }

  const on = (event: string) => (data: unknown) => accept(`${event}:${JSON.stringify(data)}`);
  const unfollow = bus.follow(
    {
      mail_account_updated: on('mail_account_updated'),
      mail_thread_updated: on('mail_thread_updated'),
      mail_outbox_updated: on('mail_outbox_updated'),
      mail_message_received: on('mail_message_received'),
      // Until then, mail answers nobody.
      system_ready: on('system_ready'),
    },
    { onReconnected: () => accept(':') },
  );

  return () => {
    clearTimeout(timer);
    unfollow();
  };
}
