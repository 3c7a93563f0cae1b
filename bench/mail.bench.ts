/*
 * Measures the mail backend against an IMAP server in a child process, with a bare IMAP client or
 * direct SQL doing comparable work beside it. The first sync fills the backend's database, which
 * the later searches and threads then read, so it has to come first. During each measured task a
 * second request is sent over and over, which shows how long the backend leaves others waiting.
 * The child and the backend must be up before an account can be created.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { ImapFlow } from 'imapflow';
import { startBackend } from '../testing/backend.ts';
import { median, report } from './measure.ts';

const MAILS = 20_000;
const ROUNDS = 7;

const program = join(import.meta.dirname, 'programs', 'mailServer.ts');
/**
 * stdout is piped because the child reports its port there, while its errors go straight to this
 * terminal.
 */
const mailServer = spawn(process.execPath, [program, String(MAILS)], {
  stdio: ['ignore', 'pipe', 'inherit'],
});
// Also covers a run that ends with an error, which would otherwise leave the child behind.
process.once('exit', () => mailServer.kill());
/**
 * The first output is taken as the port; Number ignores a line break around it, so "5143\n"
 * becomes 5143.
 */
const port = Number((await once(mailServer.stdout, 'data'))[0]);
await using backend = await startBackend();

async function time(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

/** How long some work takes, and the longest that the backend kept somebody else waiting meanwhile. */
async function timeAndStall(work: () => Promise<unknown>): Promise<{ ms: number; stall: number }> {
  let isDone = false;
  let stall = 0;
  // The first probe is sent before the work starts, and each next one as soon as the last is
  // answered. A probe still open when the work ends is awaited too, so its whole wait counts.
  const watching = (async () => {
    while (!isDone) stall = Math.max(stall, await time(() => backend.request('/api/mail/providers')));
  })();
  const ms = await time(work);
  isDone = true;
  await watching;
  return { ms, stall };
}

async function bareClient(work: (client: ImapFlow) => Promise<unknown>): Promise<number> {
  const auth = { user: 'ann@example.com', pass: 'secret' };
  const client = new ImapFlow({
    host: '127.0.0.1',
    port,
    secure: false,
    doSTARTTLS: false,
    auth,
    logger: false,
  });
  // Connecting and logging out are part of the time; only building the client object is not.
  return time(async () => {
    await client.connect();
    await work(client);
    await client.logout();
  });
}

const { account } = await backend.json('/api/mail/accounts', {
  body: {
    email: 'ann@example.com',
    password: 'secret',
    imapHost: '127.0.0.1',
    imapPort: port,
    imapSecurity: 'none',
    smtpHost: '127.0.0.1',
    enabled: false,
  },
});
const sync = () => backend.json(`/api/mail/accounts/${account.id}/sync`, { method: 'POST' });

/**
 * Measured just once, since a second sync would find the mails already there.
 */
const first = await timeAndStall(sync);
const bareFetch = await bareClient(async client => {
  await client.mailboxOpen('INBOX');
  // The client fetches as the loop asks for messages, so it has to run to the end even though
  // nothing is kept.
  for await (const _message of client.fetch('1:*', { source: true, envelope: true, flags: true })) {
    // Thrown away.
  }
});
report(`first fetch of ${MAILS} mails`, first.ms / 1000, bareFetch / 1000, 's');
console.log(`  longest stall: ${Math.round(first.stall)} ms`);

const db = new Database(join(backend.dataDir, 'mail', 'mail.db'), { readonly: true });
const bareScan = () =>
  db.prepare("SELECT count(*) FROM mail_messages WHERE text_body LIKE '%no such word%'").get();
/**
 * The numbers name result columns: grouped by the thread's id, ordered by its count of mails,
 * largest first.
 */
const [longest] = db
  .prepare('SELECT thread_id AS id, count(*) AS mails FROM mail_messages GROUP BY 1 ORDER BY 2 DESC LIMIT 1')
  .all() as [{ id: string; mails: number }];
/**
 * Turned into JSON as well, so that the baseline isn't just the query.
 */
const bareThread = () =>
  JSON.stringify(db.prepare('SELECT * FROM mail_messages WHERE thread_id = ?').all(longest.id));

/**
 * Ours is timed by the loop below, whereas bare answers its own milliseconds, because bareClient
 * keeps its own clock. The list of threads has /health beside it, which shows what a request costs
 * by itself.
 */
const tasks: [what: string, ours: () => Promise<unknown>, bare: () => Promise<number>][] = [
  [
    'run in which nothing has changed',
    sync,
    () =>
      bareClient(async client => {
        for (const { path } of await client.list()) await client.mailboxOpen(path);
      }),
  ],
  [
    'search that finds nothing',
    () => backend.json('/api/mail/threads?query=nosuchword'),
    () => time(bareScan),
  ],
  [
    `thread of ${longest.mails} mails`,
    async () => (await backend.request(`/api/mail/threads/${longest.id}`)).arrayBuffer(),
    () => time(bareThread),
  ],
  ['list of threads', () => backend.json('/api/mail/threads'), () => time(() => backend.request('/health'))],
];
// Ours and bare take turns, so a slow spell of the machine touches both. The time is a median, but
// the stall is the worst of all rounds, since one long wait is what somebody would notice.
for (const [what, ours, bare] of tasks) {
  const rounds: { ms: number; stall: number }[] = [];
  const bareTimes: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    rounds.push(await timeAndStall(ours));
    bareTimes.push(await bare());
  }
  report(what, median(rounds.map(({ ms }) => ms)), median(bareTimes), 'ms');
  console.log(`  longest stall: ${Math.round(Math.max(...rounds.map(({ stall }) => stall)))} ms`);
}
db.close();
mailServer.kill();
