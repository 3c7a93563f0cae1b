import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { Mailbox } from './mailbox.ts';
import { type Mishap, type ServerState, Session } from './session.ts';

export type { Mailbox, Mishap };

const CAPABILITIES = ['IDLE', 'MOVE', 'UIDPLUS', 'CONDSTORE', 'ENABLE', 'SPECIAL-USE'];

/** The folders of an ordinary account, by path. */
const FOLDERS: Record<string, string[]> = {
  INBOX: [],
  Archive: ['\\Archive'],
  Drafts: ['\\Drafts'],
  Sent: ['\\Sent'],
  Trash: ['\\Trash'],
};

interface ImapOptions {
  folders?: Record<string, string[]>;
  /** What an ordinary server offers and this one doesn't. */
  without?: string[];
}

export type ImapServer = Awaited<ReturnType<typeof startImapServer>>;

/** An IMAP server on the loopback interface that does as it is told, and fails when it is told to. */
export async function startImapServer({ folders = FOLDERS, without = [] }: ImapOptions = {}) {
  const sessions = new Map<Socket, Session>();
  const state: ServerState = {
    mailboxes: new Map(),
    capabilities: new Set(CAPABILITIES.filter(name => !without.includes(name))),
    user: 'ann@example.com',
    pass: 'secret',
    commands: [],
    mishap: () => undefined,
  };
  const tell = (mailbox: Mailbox, line: string) => {
    for (const session of sessions.values()) session.hear(mailbox, line);
  };
  const addFolder = (path: string, attributes: string[] = []): Mailbox => {
    const mailbox = new Mailbox(path, attributes, tell);
    state.mailboxes.set(path, mailbox);
    return mailbox;
  };
  for (const [path, attributes] of Object.entries(folders)) addFolder(path, attributes);

  const server = createServer({ noDelay: true }, socket => {
    socket.on('error', () => {});
    socket.on('close', () => sessions.delete(socket));
    sessions.set(socket, new Session(socket, state));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    user: state.user,
    pass: state.pass,
    commands: state.commands,
    folder: (path: string): Mailbox => state.mailboxes.get(path)!,
    addFolder,
    /** As another program does it. */
    rename(path: string, to: string): void {
      const mailbox = state.mailboxes.get(path)!;
      state.mailboxes.delete(path);
      mailbox.path = to;
      state.mailboxes.set(to, mailbox);
    },
    connections: () => sessions.size,
    /** Lets the first command that matches go wrong, or every one. */
    fail(pattern: RegExp, mishap: Mishap, { always = false } = {}): void {
      state.mishap = command => {
        if (!pattern.test(command)) return undefined;
        if (!always) state.mishap = () => undefined;
        return mishap;
      };
    },
    /** Does something right before the first command that matches is carried out. */
    before(pattern: RegExp, action: () => void): void {
      state.mishap = command => {
        if (!pattern.test(command)) return undefined;
        state.mishap = () => undefined;
        action();
        return undefined;
      };
    },
    recover(): void {
      state.mishap = () => undefined;
    },
    [Symbol.asyncDispose]: async () => {
      for (const socket of sessions.keys()) socket.destroy();
      await new Promise(resolve => server.close(resolve));
    },
  };
}

interface MailOptions {
  id?: string;
  subject?: string;
  from?: string;
  to?: string;
  date?: string;
  text?: string;
  /** Further header lines. */
  headers?: string[];
}

let mails = 0;

/** The source of a plain mail, different from every other unless it is told otherwise. */
export function mail(options: MailOptions = {}): string {
  mails += 1;
  const {
    id = `<${mails}@example.org>`,
    subject = `Mail ${mails}`,
    from = 'Bob <bob@example.org>',
    to = 'Ann <ann@example.com>',
    date = 'Mon, 02 Mar 2026 10:00:00 +0000',
    text = `Text of mail ${mails}.`,
    headers = [],
  } = options;
  const head = [`Message-ID: ${id}`, `Subject: ${subject}`, `From: ${from}`, `To: ${to}`, `Date: ${date}`];
  return [...head, ...headers, '', text, ''].join('\r\n');
}
