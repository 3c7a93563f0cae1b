import type { MailProvider, MailProviderId, MailServers } from '../../../shared/records/mail.ts';

function servers(imapHost: string, smtpHost: string, smtpPort = 465): MailServers {
  return { imapHost, imapPort: 993, imapTls: true, smtpHost, smtpPort, smtpTls: true };
}

/** The servers that providers publish. */
export const PROVIDERS: Record<MailProviderId, Partial<MailServers>> = {
  163: servers('imap.163.com', 'smtp.163.com'),
  qq: servers('imap.qq.com', 'smtp.qq.com'),
  exmail: servers('imap.exmail.qq.com', 'smtp.exmail.qq.com'),
  gmail: servers('imap.gmail.com', 'smtp.gmail.com'),
  outlook: servers('outlook.office365.com', 'smtp.office365.com', 587),
  custom: {},
};

/** Those that take a password today. The others stay valid for accounts that have them. */
const LISTED: MailProviderId[] = ['163', 'qq', 'exmail', 'custom'];

export function providers(): MailProvider[] {
  return LISTED.map(id => ({ id, ...PROVIDERS[id] }));
}
