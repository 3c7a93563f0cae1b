import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type ImapServer, mail, startImapServer } from '../../../../testing/imap/index.ts';
import { mailService, startMail } from '../running.ts';
import { addAccount, deleteAccount } from './index.ts';

test('no word of an account that was removed can be read in the files any more', async () => {
  const stop = startMail();
  const { dir } = mailService().store;
  const ids: string[] = [];
  for (const [email, word] of [
    ['gone@example.com', 'Zebrafinch'],
    ['kept@example.com', 'Nightingale'],
  ] as const) {
    await using server: ImapServer = await startImapServer();
    for (let at = 0; at < 30; at++) {
      const text = `${word.toLowerCase()} ${at} `.repeat(300);
      server.folder('INBOX').add(mail({ subject: `${word} ${at}`, text }));
    }
    const { id } = await addAccount(mailService(), {
      ...{ email, username: server.user, password: server.pass, enabled: false },
      ...{ imapHost: '127.0.0.1', imapPort: server.port, imapSecurity: 'none', smtpHost: '127.0.0.1' },
    });
    await mailService().imap.syncAccount(id);
    ids.push(id);
  }
  await deleteAccount(mailService(), ids[0]!);
  await stop();
  const files = readdirSync(dir, { withFileTypes: true }).filter(entry => entry.isFile());
  const stored = files.map(({ name }) => readFileSync(join(dir, name), 'latin1').toLowerCase()).join();
  // The index keeps words without the beginning that they share with the one before.
  expect(['nightingale', 'ebrafinch'].map(word => stored.includes(word))).toEqual([true, false]);
});
