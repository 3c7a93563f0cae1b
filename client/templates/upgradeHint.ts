/*
 * Shows a toast about a newer version and stores which one and when, so the same version stays
 * quiet for a day, while another is told at once.
 */
import { translate as t } from '../shared/i18n.ts';
import { readStored, writeStored } from '../shared/platform/storage.ts';
import { useToast } from '../shared/toast.ts';

const KEY = 'vnx_upgrade_hint';
const DAY_MS = 24 * 60 * 60 * 1000;
const READING_MS = 8000;

/** Tells of a newer client that the company has, once a day. */
export function hintAtUpgrade(latest: unknown): void {
  if (!latest || typeof latest !== 'string') return;
  const told = readStored<unknown>(KEY);
  // Without a stored time the difference is NaN, and the hint is shown.
  if (told.latest === latest && Date.now() - Number(told.ts) < DAY_MS) return;
  writeStored(KEY, { latest, ts: Date.now() });
  useToast().toast.info(t('templates.upgradeHint', { version: latest }), READING_MS);
}
