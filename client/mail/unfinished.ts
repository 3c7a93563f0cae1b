import { Clock, TriangleAlert } from '@lucide/vue';
import type { Component } from 'vue';
import type { UnfinishedAction } from '../../server/shared/records/mail.ts';
import { translate as t } from '../shared/i18n.ts';

/** How it is shown that the server hasn't done what the user did to a mail. */
export const unfinishedIcon = ({ status }: UnfinishedAction): Component =>
  status === 'failed' ? TriangleAlert : Clock;

export const unfinishedText = ({ status, error: reason }: UnfinishedAction): string =>
  status === 'failed' ? t('mail.notDone', { reason }) : t('mail.waiting');
