/*
 * Follows the values of the account form from the stored account or the first provider, through
 * changes of provider, to what is sent. The functions return new values, so each test can compare
 * a changed form with the one it came from. Most expectations concern which source wins: provider,
 * typed value or default.
 */
import { expect, test } from 'vitest';
import type { MailAccount, MailProvider } from '../../../server/shared/records/mail.ts';
import { formOf, inputOf, NO_SERVERS, withOwnServers, withProvider } from './form.ts';

const netease: MailProvider = {
  id: '163',
  imapHost: 'imap.one.example',
  imapPort: 993,
  imapTls: true,
  smtpHost: 'smtp.one.example',
  smtpPort: 465,
  smtpTls: true,
};
const providers: MailProvider[] = [netease, { id: 'custom' }];

test('a new account starts with the first provider, or with the usual ports', () => {
  expect(formOf(undefined, providers)).toMatchObject({
    provider: '163',
    imapHost: 'imap.one.example',
    imapSecurity: 'tls',
    enabled: true,
    agentRead: false,
  });
  const bare = { provider: 'custom', imapHost: '', imapPort: 993, smtpPort: 465, smtpTls: true };
  expect(formOf(undefined, [])).toMatchObject(bare);
});

test('choosing a provider takes over its servers, and one entered by hand keeps them', () => {
  // STARTTLS is set first to show that a provider with IMAP port 993 switches the form to TLS.
  const form = { ...formOf(undefined, []), imapSecurity: 'starttls' as const };
  const known = withProvider(form, netease);
  expect(known).toMatchObject({ provider: '163', imapHost: 'imap.one.example', imapSecurity: 'tls' });
  // The custom provider brings no server fields, so only the provider changes.
  expect(withProvider(known, { id: 'custom' })).toEqual({ ...known, provider: 'custom' });
});

test('a new account with servers of its own begins without those of a provider, and keeps what was typed', () => {
  const form = formOf(undefined, providers);
  expect(withOwnServers(form, netease, NO_SERVERS)).toEqual({ ...form, ...NO_SERVERS, provider: 'custom' });
  // Only the SMTP host differs from what the provider would fill in, so it counts as typed and
  // survives. The IMAP host equals the provider's and gives way to the entered one.
  const typed = { ...form, smtpHost: 'smtp.own.example' };
  const entered = { ...NO_SERVERS, imapHost: 'imap.own.example', imapPort: 143 };
  expect(withOwnServers(typed, netease, entered)).toMatchObject({
    imapHost: 'imap.own.example',
    imapPort: 143,
    smtpHost: 'smtp.own.example',
  });
});

test('only a new password is sent, and a cleared one only when asked for', () => {
  // Gmail isn't among the providers here, so the form falls back to custom. The missing user name
  // becomes the address, and without a stored security the TLS flag decides.
  const account = { email: 'a@b.example', provider: 'gmail', imapTls: false } as MailAccount;
  const form = formOf(account, providers);
  expect(form).toMatchObject({ provider: 'custom', username: 'a@b.example', imapSecurity: 'none' });
  expect(inputOf({ ...form, username: '' })).toMatchObject({ username: 'a@b.example', imapTls: false });
  // The key has to be absent, not just empty, as leaving it out is what keeps the stored password.
  expect(inputOf(form)).not.toHaveProperty('password');
  expect(inputOf(form)).not.toHaveProperty('clearPassword');
  expect(inputOf({ ...form, password: 'x' })).toMatchObject({ password: 'x' });
});
