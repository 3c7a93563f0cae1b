import type { MailAccount } from '../../../server/shared/records/mail.ts';

const DOTS = { idle: 'dot--ok', syncing: 'dot--run', error: 'dot--bad' };

/** How an account is doing: the colour of its dot, and the key of the words that say the same. */
export function lookOf({ enabled, syncStatus }: MailAccount): { dot: string; text: string } {
  if (!enabled) return { dot: 'dot--off', text: 'mail.disabled' };
  const status = syncStatus || 'idle';
  return { dot: DOTS[status], text: `mail.sync.${status}` };
}
