/*
 * Runs an installed Dovecot as a child process, so that tests can speak to a real IMAP server.
 * `startDovecot` fills a temporary directory with a certificate, a maildir and a configuration,
 * starts the server on it and returns a handle. The handle's `deliver` and `count` work on the
 * files of the maildir, not over IMAP. `stop` and `start` may follow each other on one handle, as
 * the directory stays until the handle is disposed of.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { endWithBackend } from '../server/shared/programs/childProcess.ts';
import { waitUntil } from './backend.ts';

/** The real mail server can only be started by root, where it is installed. */
export const hasDovecot = process.getuid?.() === 0 && isInstalled();

/**
 * A missing program and a failing one both make `execFileSync` throw, and both count as not
 * installed.
 */
function isInstalled(): boolean {
  try {
    execFileSync('dovecot', ['--version'], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}

const FOLDERS = { Archive: '\\Archive', Drafts: '\\Drafts', Sent: '\\Sent', Trash: '\\Trash' };

/** A real IMAP server with the mailbox of one user, on free ports; both ways of encryption have its own certificate. */
export async function startDovecot() {
  const dir = mkdtempSync(join(tmpdir(), 'dovecot-'));
  const maildir = join(dir, 'home', 'Maildir');
  // Fixed before the configuration is written, so a restart comes back on the same ports.
  const [port, tlsPort] = [await freePort(), await freePort()];
  const [certificate, key] = [join(dir, 'certificate.pem'), join(dir, 'key.pem')];
  const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=IP:127.0.0.1'];
  const files = ['-keyout', key, '-out', certificate];
  execFileSync(
    'openssl',
    ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', ...subject, ...files],
    {
      stdio: 'ignore',
    },
  );
  // `chownSync` takes numbers, so `id` translates the user `mail`, whom the configuration below
  // names in `userdb`.
  const [uid, gid] = ['-u', '-g'].map(flag =>
    Number(execFileSync('id', [flag, 'mail'], { encoding: 'utf8' })),
  );
  // The empty name stands for the maildir itself.
  for (const name of ['', 'new', 'cur', 'tmp']) mkdirSync(join(maildir, name), { recursive: true });
  for (const path of [join(dir, 'home'), maildir, ...['new', 'cur', 'tmp'].map(name => join(maildir, name))])
    chownSync(path, uid!, gid!);
  // `mkdtempSync` lets only the owner in; the user `mail` has to pass through to reach its home.
  chmodSync(dir, 0o755);

  const folders = Object.entries(FOLDERS).map(
    ([name, use]) => `mailbox ${name} {\n auto = create\n special_use = ${use}\n}`,
  );
  const config = join(dir, 'dovecot.conf');
  writeFileSync(
    config,
    `base_dir = ${dir}/run
log_path = ${dir}/log
protocols = imap
listen = 127.0.0.1
ssl = yes
ssl_cert = <${certificate}
ssl_key = <${key}
disable_plaintext_auth = no
first_valid_uid = 1
service imap-login {
 inet_listener imap {
  port = ${port}
 }
 inet_listener imaps {
  port = ${tlsPort}
 }
}
passdb {
 driver = static
 args = password=secret
}
userdb {
 driver = static
 args = uid=mail gid=mail home=${dir}/home
}
mail_location = maildir:~/Maildir
namespace inbox {
 inbox = yes
 ${folders.join('\n')}
}
`,
  );
  let server: ChildProcess;
  async function start(): Promise<void> {
    server = spawn('dovecot', ['-F', '-c', config], { stdio: 'ignore' });
    endWithBackend(server);
    // The handle is given out only after the server has sent its first bytes.
    await waitUntil(() => canConnect(port), 10_000);
  }
  async function stop(): Promise<void> {
    // Listens before the kill, so that the exit cannot be missed.
    const ended = once(server, 'exit');
    server.kill();
    await ended;
  }
  await start();
  let delivered = 0;
  return {
    port,
    tlsPort,
    certificate,
    user: 'ann@example.com',
    pass: 'secret',
    log: () => readFileSync(join(dir, 'log'), 'utf8'),
    /** Puts a mail into the inbox, as a mail transport would. */
    deliver(source: string | Buffer): void {
      // The counter keeps names apart when two mails arrive in the same millisecond.
      const file = join(maildir, 'new', `${Date.now()}.${++delivered}.test`);
      // Strings are stored with bare line feeds; a Buffer goes in byte for byte.
      writeFileSync(file, typeof source === 'string' ? source.replaceAll('\r\n', '\n') : source);
      chownSync(file, uid!, gid!);
    },
    /** How many mails a folder holds; the inbox has no name. */
    count: (folder = ''): number =>
      ['new', 'cur'].flatMap(name => readdirSync(join(maildir, folder && `.${folder}`, name))).length,
    start,
    stop,
    [Symbol.asyncDispose]: async () => {
      await stop();
      rmSync(dir, { recursive: true });
    },
  };
}

/**
 * Port 0 lets the system choose. The port is given back before it is returned, as Dovecot has to
 * bind it itself.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  return port;
}

/**
 * An IMAP server greets first, so a connection counts only when data comes; being accepted is not
 * enough.
 */
function canConnect(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  return new Promise(resolve => {
    socket.once('data', () => resolve(true)).once('error', () => resolve(false));
  }).finally(() => socket.destroy()) as Promise<boolean>;
}
