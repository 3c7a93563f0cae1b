/*
 * Turns what the user has entered into the columns of an account, both for a new one and for a
 * change. A field comes from the input, else from the stored row, and for the servers then from
 * the provider's preset; null counts as missing. Whatever fails a check is thrown as a Refusal
 * with status 400, so a caller gets either complete settings or none.
 */
import { t } from '../../../i18n/index.ts';
import type { ImapSecurity, MailAccountInput, MailProviderId } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { AccountRow, Flag } from '../database/rows.ts';
import { PROVIDERS } from './providers.ts';

/** What the user decides about an account, as it is stored. */
export type AccountSettings = Pick<
  AccountRow,
  | 'email'
  | 'provider'
  | 'display_name'
  | 'username'
  | 'imap_host'
  | 'imap_port'
  | 'imap_security'
  | 'imap_tls'
  | 'smtp_host'
  | 'smtp_port'
  | 'smtp_tls'
  | 'enabled'
  | 'agent_read'
>;

/** Checks what the user has entered; what is missing comes from the stored account, or the provider. */
export function accountSettings(input: MailAccountInput, stored?: AccountRow): AccountSettings {
  // An unknown provider isn't refused but passed over. The preset of 'custom' is empty, so a new
  // account of that kind must bring its own hosts.
  const provider = providerOf(input.provider) ?? providerOf(stored?.provider) ?? 'custom';
  const preset = PROVIDERS[provider];
  const email = String(input.email ?? stored?.email ?? '')
    .trim()
    .toLowerCase();
  const [, domain] = /^[^\s@]+@([^\s@]+)$/.exec(email) ?? [];
  if (!domain?.includes('.')) throw invalid('badAddress');
  if ((input.authMethod ?? 'password') !== 'password') throw invalid('onlyPassword');
  const imapPort = Number(input.imapPort ?? stored?.imap_port ?? preset.imapPort ?? 993);
  const security = imapSecurity(input, stored, imapPort);
  const settings: AccountSettings = {
    email,
    provider,
    display_name: String(input.displayName ?? stored?.display_name ?? '')
      .trim()
      .slice(0, 200),
    username: String(input.username ?? stored?.username ?? '').trim() || email,
    imap_host: hostName(input.imapHost ?? stored?.imap_host ?? preset.imapHost),
    imap_port: imapPort,
    imap_security: security,
    imap_tls: security === 'none' ? 0 : 1,
    smtp_host: hostName(input.smtpHost ?? stored?.smtp_host ?? preset.smtpHost),
    smtp_port: Number(input.smtpPort ?? stored?.smtp_port ?? preset.smtpPort ?? 465),
    smtp_tls: flag(input.smtpTls ?? stored?.smtp_tls ?? preset.smtpTls ?? true),
    enabled: flag(input.enabled ?? stored?.enabled ?? true),
    agent_read: flag(input.agentRead ?? stored?.agent_read ?? false),
  };
  // Also catches what Number made of bad input: an empty string became 0, and 'abc' became NaN.
  for (const port of [settings.imap_port, settings.smtp_port]) {
    if (!Number.isInteger(port) || port < 1 || port > 65_535) throw invalid('badPort');
  }
  return settings;
}

function hostName(value: unknown): string {
  const host = typeof value === 'string' ? value.trim() : '';
  // Refuses an empty or missing host as well, and one with a port or scheme:
  // 'imap.example.com:993' fails at the colon.
  if (!/^[A-Za-z0-9.-]+$/.test(host)) throw invalid('badHost');
  return host;
}

function providerOf(id: unknown): MailProviderId | undefined {
  // Object.hasOwn keeps inherited names such as 'toString' from passing as providers.
  return typeof id === 'string' && Object.hasOwn(PROVIDERS, id) ? (id as MailProviderId) : undefined;
}

/** Older clients only say whether there is TLS; the port tells which kind. */
function imapSecurity(input: MailAccountInput, stored: AccountRow | undefined, port: number): ImapSecurity {
  const { imapTls: hasTls = null } = input;
  // The stored kind counts only if the client says nothing of TLS. With imapTls true, port 993
  // gives 'tls' and port 143 'starttls'; with false it is 'none'.
  const security = input.imapSecurity ?? (hasTls === null ? stored?.imap_security : undefined);
  if (!security) {
    if (!flag(hasTls ?? true)) return 'none';
    return port === 993 ? 'tls' : 'starttls';
  }
  if (!['tls', 'starttls', 'none'].includes(security)) throw invalid('badSecurity');
  return security;
}

/**
 * Only true and 1 switch something on; the string 'true' gives 0.
 */
const flag = (value: unknown): Flag => (value === true || value === 1 ? 1 : 0);

const invalid = (reason: string): Refusal => new Refusal(400, t(`mail.account.${reason}`));
