import type {
  ImapSecurity,
  MailAccount,
  MailAccountInput,
  MailProvider,
  MailProviderId,
} from '../../../server/shared/records/mail.ts';

export interface AccountFormValues {
  provider: MailProviderId;
  displayName: string;
  email: string;
  /** Empty leaves the stored one as it is. */
  password: string;
  clearPassword: boolean;
  enabled: boolean;
  agentRead: boolean;
  username: string;
  imapHost: string;
  imapPort: number | '';
  imapSecurity: ImapSecurity;
  smtpHost: string;
  smtpPort: number | '';
  smtpTls: boolean;
}

/** What the form shows of an account, or for a new one. */
export function formOf(account: MailAccount | undefined, providers: MailProvider[]): AccountFormValues {
  const secrets = { password: '', clearPassword: false };
  if (!account) {
    const [first = { id: 'custom' as const }] = providers;
    const {
      imapHost = '',
      imapPort = 993,
      imapTls = true,
      smtpHost = '',
      smtpPort = 465,
      smtpTls = true,
    } = first;
    const servers = { imapHost, imapPort, smtpHost, smtpPort, smtpTls };
    const imapSecurity = imapTls ? 'tls' : 'none';
    const about = {
      provider: first.id,
      displayName: '',
      email: '',
      username: '',
      enabled: true,
      agentRead: false,
    };
    return { ...about, ...secrets, ...servers, imapSecurity };
  }
  const { enabled, agentRead, email, imapHost, imapPort, smtpHost, smtpPort, smtpTls } = account;
  return {
    ...{ enabled, agentRead, email, imapHost, imapPort, smtpHost, smtpPort, smtpTls, ...secrets },
    provider: providers.some(({ id }) => id === account.provider) ? account.provider : 'custom',
    displayName: account.displayName || '',
    username: account.username || email,
    imapSecurity: account.imapSecurity || (account.imapTls ? 'tls' : 'none'),
  };
}

/** The servers of a provider; of one that is entered by hand, what was there stays. */
export function withProvider(
  form: AccountFormValues,
  provider: MailProvider = { id: 'custom' },
): AccountFormValues {
  const { id, imapTls: _follows, ...servers } = provider;
  const imapSecurity = servers.imapPort === 993 ? 'tls' : form.imapSecurity;
  return { ...form, ...servers, provider: id, imapSecurity };
}

type Servers = Pick<
  AccountFormValues,
  'imapHost' | 'imapPort' | 'imapSecurity' | 'smtpHost' | 'smtpPort' | 'smtpTls'
>;

/** Fields to be filled in by hand, with the usual ports. */
export const NO_SERVERS: Servers = {
  imapHost: '',
  imapPort: 993,
  imapSecurity: 'tls',
  smtpHost: '',
  smtpPort: 465,
  smtpTls: true,
};

export function serversOf(form: AccountFormValues): Servers {
  const { imapHost, imapPort, imapSecurity, smtpHost, smtpPort, smtpTls } = form;
  return { imapHost, imapPort, imapSecurity, smtpHost, smtpPort, smtpTls };
}

/**
 * A new account whose servers the user enters: those of the provider that was chosen before would get the password. What
 * was typed stays.
 */
export function withOwnServers(
  form: AccountFormValues,
  before: MailProvider | undefined,
  entered: Servers,
): AccountFormValues {
  const known = Object.entries(serversOf(before ? withProvider(form, before) : form));
  const typed = Object.entries(serversOf(form)).filter(([, value], at) => value !== known[at]![1]);
  return { ...form, ...entered, ...Object.fromEntries(typed), provider: 'custom' };
}

/** What is sent: without a password the stored one stays. */
export function inputOf({ password, clearPassword, ...form }: AccountFormValues): MailAccountInput {
  return {
    ...form,
    imapPort: Number(form.imapPort),
    smtpPort: Number(form.smtpPort),
    username: form.username || form.email,
    imapTls: form.imapSecurity !== 'none',
    ...(password && { password }),
    ...(clearPassword && { clearPassword }),
  };
}
