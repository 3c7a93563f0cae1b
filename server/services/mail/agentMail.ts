import { t } from '../../i18n/index.ts';
import type { AgentMail } from '../../runtime/tools/mailTypes.ts';
import { Refusal } from '../../shared/refusal.ts';
import { agentExportAttachment, agentRead, agentSearch } from './agentAccess.ts';
import { mailService } from './running.ts';

/** The user's mail as the tools of agents reach it. */
export const agentMail: AgentMail = {
  search: search => agentSearch(mailService(), search),
  read: page => agentRead(mailService(), page),
  exportAttachment: attachment => agentExportAttachment(mailService(), attachment),
  saveDraft() {
    throw new Refusal(503, t('mail.unavailable'));
  },
  async sendDraft() {
    throw new Refusal(503, t('mail.unavailable'));
  },
};
