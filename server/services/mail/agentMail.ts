import type { AgentMail } from '../../runtime/tools/mail/types.ts';
import { agentExportAttachment, agentRead, agentSearch, hasOpenAccounts, tellsNews } from './agentAccess.ts';
import { saveDraft, sendDraft } from './drafts/index.ts';
import { isMailRunning, mailService } from './running.ts';

/** The user's mail as the tools of agents reach it. */
export const agentMail: AgentMail = {
  hasAccounts: () => isMailRunning() && hasOpenAccounts(mailService()),
  tellsNews: accountId => isMailRunning() && tellsNews(mailService(), accountId),
  search: search => agentSearch(mailService(), search),
  read: page => agentRead(mailService(), page),
  exportAttachment: attachment => agentExportAttachment(mailService(), attachment),
  saveDraft(draft) {
    // Its text says what a forwarded mail does.
    const { forwarded: _forwarded, ...saved } = saveDraft(mailService(), draft, 'agent');
    return saved;
  },
  sendDraft: draftId => sendDraft(mailService(), draftId, 'agent'),
};
