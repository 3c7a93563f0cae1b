/*
 * Chooses the words and icons for notices inside a turn, with no state of its own. The kind of a
 * notification selects its title, text and icon separately, so a new kind may need a branch or a
 * translation in three places. An unknown one still gets the default title, its own text and the
 * arrows. Retries of a model come as status segments and have their own wording.
 */
import { ArrowLeftRight, Split, Timer, Zap } from '@lucide/vue';
import type { Component } from 'vue';
import type { NotificationSegment, StatusSegment } from '../../../server/shared/records/chat.ts';
import { AGENT_MAX_ITERATIONS } from '../../../server/shared/rules/limits.ts';
import { clientI18n, translate as t } from '../../shared/i18n.ts';

/** What a message that reached the running turn is called. */
export function noticeTitle({ kind, fromName }: NotificationSegment): string {
  const key = `chat.segments.notification.${kind || 'default'}`;
  // A kind without a translation would otherwise show its raw key as the title.
  if (!clientI18n.global.te(key)) return t('chat.segments.notification.default', { name: fromName ?? '' });
  return t(key, { name: fromName || t('chat.segments.notification.unknownSource') });
}

export function noticeText({ kind, steps, windowSize, text, content }: NotificationSegment): string {
  // A window size of 0 is kept; the general limit stands in only for null or undefined.
  const window = windowSize ?? AGENT_MAX_ITERATIONS;
  if (kind === 'budget_exhausted') return t('chat.segments.budgetExhausted', { count: steps ?? 0, window });
  if (kind === 'budget_renewed') return t('chat.segments.budgetRenewed', { window });
  // An empty text gives way to the content too, which ?? would not do.
  return text || content;
}

export function noticeIcon({ kind }: NotificationSegment): Component {
  if (kind?.startsWith('budget_')) return Timer;
  if (kind === 'trigger') return Zap;
  return kind === 'subagent' ? Split : ArrowLeftRight;
}

/** Why a model is asked again, and how that goes. */
export function retryText(segment: StatusSegment): string {
  const { pending, ok, attempt, maxAttempt: max } = segment;
  const reason = t(`chat.segments.retryReason.${segment.reason ?? 'connection'}`);
  // Only a pending retry names the allowed maximum. One that failed at attempt 2 of 5 passes 2 as
  // max, so it tells of the tries really made.
  if (pending) return t('chat.segments.netRetryPending', { reason, attempt, max });
  // The user may have ended the turn before the last attempt.
  return ok
    ? t('chat.segments.netRetryDone', { reason, attempt })
    : t('chat.segments.netRetryFailed', { reason, max: attempt });
}
