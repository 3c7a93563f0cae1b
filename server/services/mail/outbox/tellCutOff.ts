import { t } from '../../../i18n/index.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import { notifyOnce } from '../../../models/notices.ts';
import { oneLine } from '../../../shared/rules/text/oneLine.ts';
import { plainMarkdown } from '../../../shared/rules/text/plainMarkdown.ts';
import type { OutboxRow } from '../database/rows.ts';
import type { Envelope } from './smtp.ts';

const MAX_SUBJECT_CHARS = 200;

/** Names a mail that had not left when the program ended: whoever has sent it takes it for sent. */
export function tellCutOff(item: OutboxRow): void {
  const { status } = item;
  if (status !== 'failed' && status !== 'uncertain') return;
  const { to } = JSON.parse(item.envelope_json) as Envelope;
  const text = t(`mail.cutOff.${status}`, {
    subject: plainMarkdown(oneLine(item.subject, MAX_SUBJECT_CHARS) || t('mail.thread.noSubject')),
    people: plainMarkdown(to.join(', ')),
  });
  keepTrying(() => void notifyOnce(`mail-${item.id}-${item.attempts}`, 'agent_notice', text));
}
