// An IMAP server with as many mails as it is told: one in ten has a long page, and a thousand are one conversation.
import { mail, startImapServer } from '../../testing/imap/index.ts';

const WORDS = Array.from({ length: 5000 }, (_, index) => `${((index + 40) * 7919).toString(36)}a`);
const text = (length: number) =>
  Array.from({ length }, () => WORDS[Math.floor(Math.random() * Math.random() * WORDS.length)]).join(' ');

const server = await startImapServer();
const inbox = server.folder('INBOX');
for (let index = 0; index < Number(process.argv[2]); index++) {
  const headers = ['Content-Type: text/html; charset=utf-8'];
  if (index % 20 === 1) headers.push('References: <first@example.org>');
  const page = `<p>${text(index % 10 === 0 ? 5000 : 300)}</p>`;
  const date = new Date(1.7e12 + index * 1e5).toUTCString();
  inbox.add(mail({ subject: text(5), date, headers, text: page.replace(/(.{70}\S*) /g, '$1\r\n') }), [
    '\\Seen',
  ]);
}
console.log(server.port);
