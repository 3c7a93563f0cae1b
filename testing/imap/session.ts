/*
 * Speaks the server's side of IMAP to one client per `Session`, answering from mailboxes held in
 * memory. Bytes gather in `#input`; `#readPart` cuts them into lines and literals until a command
 * is whole, `#take` logs it and asks whether it shall go wrong, and `#carryOut` does the work.
 * Untagged lines go out while the work is done, queued changes follow, and the tagged result comes
 * last. Sessions share one `ServerState`, while the selected mailbox, the queue and the half-read
 * command belong to one connection.
 */
import type { Socket } from 'node:net';
import { fetchAnswer } from './fetch.ts';
import type { Mailbox, StoredMail } from './mailbox.ts';

/** How a command goes wrong: refused, the line lost before or after it was carried out, or never answered. */
export type Mishap = 'refused' | 'lost before' | 'lost after' | 'silence';

export interface ServerState {
  mailboxes: Map<string, Mailbox>;
  capabilities: Set<string>;
  user: string;
  pass: string;
  /** Every command as it came, without its tag and its literals. */
  commands: string[];
  /**
   * Asked once for each command, before it is carried out. It is replaced while connections are
   * open, so it has to be read from the state each time and not kept.
   */
  mishap: (command: string) => Mishap | undefined;
}

/** One connection of a client. */
export class Session {
  readonly #socket: Socket;
  readonly #server: ServerState;
  /**
   * Bytes that have come but don't yet make up a whole line or literal.
   */
  #input = Buffer.alloc(0);
  /** The parts of a command that announced a literal. */
  #begun: { text: string; literals: Buffer[]; awaited: number } | null = null;
  #selected: Mailbox | null = null;
  /**
   * The tag of the IDLE that is still open, needed for its late answer; null when the client isn't
   * waiting.
   */
  #idling: string | null = null;
  /**
   * Lines held back because a client that isn't idling gets them only along with an answer.
   */
  #news: string[] = [];

  constructor(socket: Socket, server: ServerState) {
    this.#socket = socket;
    this.#server = server;
    socket.on('data', bytes => this.#read(bytes));
    this.#line('* OK ready');
  }

  /** What has changed in a mailbox: a waiting client hears it at once, others with their next answer. */
  hear(mailbox: Mailbox, line: string): void {
    if (mailbox !== this.#selected) return;
    if (this.#idling) this.#line(line);
    else this.#news.push(line);
  }

  #line(line: string): void {
    // News and results may still come here after a mishap has destroyed the socket; they are
    // dropped.
    if (!this.#socket.destroyed) this.#socket.write(`${line}\r\n`, 'latin1');
  }

  /**
   * A chunk may end anywhere, even within a character or a literal, so bytes are joined first and
   * decoded only once a line is complete.
   */
  #read(bytes: Buffer): void {
    this.#input = Buffer.concat([this.#input, bytes]);
    while (this.#readPart()) {}
  }

  /** Takes the next line or literal from the input, if all of it is there. */
  #readPart(): boolean {
    // For `a1 APPEND Sent {5}` the first pass stores the text with `awaited` 5. The next takes
    // five bytes as a literal, then reads the rest of the line, which is often empty, and hands
    // both on.
    const begun = this.#begun ?? { text: '', literals: [], awaited: 0 };
    if (this.#input.length < begun.awaited) return false;
    if (begun.awaited > 0) {
      begun.literals.push(this.#input.subarray(0, begun.awaited));
      this.#input = this.#input.subarray(begun.awaited);
      // `begun` is the object in `#begun` here, so if the rest of the line hasn't come yet, the
      // next call goes on behind the literal and doesn't take it twice.
      begun.awaited = 0;
    }
    const end = this.#input.indexOf('\r\n');
    if (end < 0) return false;
    const line = this.#input.toString('utf8', 0, end);
    this.#input = this.#input.subarray(end + 2);
    begun.text += line;
    const literal = /\{(\d+)(\+?)\}$/.exec(line);
    if (literal) {
      begun.awaited = Number(literal[1]);
      // With `{5}` the client waits for this line before it sends the literal; with `{5+}` it
      // sends at once and expects none.
      if (!literal[2]) this.#line('+ go on');
      this.#begun = begun;
    } else {
      this.#begun = null;
      this.#take(begun.text, begun.literals);
    }
    return true;
  }

  #take(text: string, literals: Buffer[]): void {
    // While IDLE is open, the next line ends it, whatever it says. That line is neither logged nor
    // offered to `mishap`.
    if (this.#idling) {
      this.#line(`${this.#idling} OK done`);
      this.#idling = null;
      return;
    }
    const [, tag = '*', command = ''] = /^(\S+) (.*)$/s.exec(text) ?? [];
    this.#server.commands.push(command);
    const mishap = this.#server.mishap(command);
    if (mishap === 'silence') return;
    // Only 'lost after' lets the command take effect; 'refused' and 'lost before' both skip it.
    const result = mishap && mishap !== 'lost after' ? 'NO refused' : this.#carryOut(tag, command, literals);
    // Destroyed before anything more is written, so the client learns no result, and can't tell
    // 'lost before' from 'lost after'.
    if (mishap?.startsWith('lost')) this.#socket.destroy();
    // Changes come before the tagged line, also those this very command has caused. After IDLE
    // they directly follow `+ idling`, so nothing from before the wait is held back.
    for (const line of this.#news.splice(0)) this.#line(line);
    if (result) this.#line(`${tag} ${result}`);
  }

  /** Answers the text of the tagged response, or null when that comes later. */
  #carryOut(tag: string, command: string, literals: Buffer[]): string | null {
    const uid = /^UID /i.test(command);
    // `UID FETCH 3:5 (FLAGS)` gives the name `FETCH` and the rest `3:5`, `(FLAGS)`; `uid`
    // remembers the prefix.
    const [name = '', ...rest] = command.replace(/^UID /i, '').split(' ');
    const words = readWords(rest.join(' '), literals);
    switch (name.toUpperCase()) {
      case 'CAPABILITY':
        this.#line(`* CAPABILITY IMAP4rev1 ${[...this.#server.capabilities].join(' ')}`);
        return 'OK';
      case 'LOGIN':
        return words[0] === this.#server.user && words[1] === this.#server.pass
          ? 'OK welcome'
          : 'NO [AUTHENTICATIONFAILED] wrong password';
      case 'LIST':
        return this.#list(words[1]!);
      case 'SELECT':
        return this.#select(words[0]!);
      case 'IDLE':
        this.#idling = tag;
        this.#line('+ idling');
        return null;
      case 'LOGOUT':
        this.#line('* BYE');
        // Put off until `#take` has written the tagged OK, which would otherwise come after the
        // end of the stream.
        setImmediate(() => this.#socket.end());
        return 'OK';
      case 'APPEND': {
        const mailbox = this.#server.mailboxes.get(words[0]!);
        const flags = /\(([^)]*)\)/.exec(command)?.[1]?.split(' ').filter(Boolean);
        mailbox?.add(literals.at(-1)!, flags);
        return mailbox ? 'OK' : 'NO no such mailbox';
      }
      case 'NOOP':
      case 'LSUB':
      case 'ENABLE':
        return 'OK';
    }
    const mailbox = this.#selected;
    // The commands above work without a selected mailbox; those below need one.
    if (!mailbox) return 'BAD';
    const chosen = uid ? mailbox.inSet(rest[0] ?? '') : mailbox.mails;
    switch (name.toUpperCase()) {
      case 'FETCH':
        for (const mail of chosen) {
          this.#socket.write(`* ${mailbox.mails.indexOf(mail) + 1} FETCH `);
          this.#socket.write(fetchAnswer(mail, rest.slice(1).join(' ')));
        }
        return 'OK';
      case 'STORE':
        return store(mailbox, chosen, rest.slice(1).join(' '));
      case 'SEARCH':
        this.#line(['* SEARCH', ...search(mailbox, words).map(mail => mail.uid)].join(' '));
        return 'OK';
      case 'COPY':
      case 'MOVE': {
        const destination = this.#server.mailboxes.get(words[1]!);
        if (!destination) return 'NO [TRYCREATE] no such mailbox';
        for (const mail of chosen) destination.add(mail.raw, mail.flags);
        if (name.toUpperCase() === 'MOVE') for (const mail of chosen) mailbox.remove(mail);
        return 'OK';
      }
      case 'EXPUNGE':
        // `filter` makes a new list, so `remove` can shorten the mailbox during the loop. Numbers
        // count what is left at that moment: deleting the first two of three mails tells `1
        // EXPUNGE` twice.
        for (const mail of chosen.filter(({ flags }) => flags.has('\\Deleted'))) mailbox.remove(mail);
        return 'OK';
      default:
        return 'BAD unknown command';
    }
  }

  #list(pattern: string): string {
    // An empty pattern asks only for the separator between folder levels.
    if (!pattern) this.#line('* LIST (\\Noselect) "/" ""');
    for (const { path, attributes } of this.#server.mailboxes.values()) {
      if (pattern === '*' || pattern === path) this.#line(`* LIST (${attributes.join(' ')}) "/" "${path}"`);
    }
    return 'OK';
  }

  #select(path: string): string {
    const mailbox = this.#server.mailboxes.get(path);
    // A failed SELECT also leaves the former mailbox, so later commands that need one answer BAD.
    this.#selected = mailbox ?? null;
    // Queued lines number the mails of the former mailbox and would be wrong for the new one,
    // whose count is told below.
    this.#news = [];
    if (!mailbox) return 'NO [NONEXISTENT] no such mailbox';
    this.#line('* FLAGS (\\Seen \\Flagged \\Deleted \\Answered)');
    this.#line('* OK [PERMANENTFLAGS (\\Seen \\Flagged \\Deleted \\*)]');
    this.#line(`* ${mailbox.mails.length} EXISTS`);
    this.#line(`* OK [UIDVALIDITY ${mailbox.uidValidity}]`);
    this.#line(`* OK [UIDNEXT ${mailbox.uidNext}]`);
    if (this.#server.capabilities.has('CONDSTORE')) this.#line(`* OK [HIGHESTMODSEQ ${mailbox.modseq}]`);
    return 'OK [READ-WRITE]';
  }
}

function store(mailbox: Mailbox, mails: StoredMail[], change: string): string {
  const [, sign, list = ''] = /^([+-]?)FLAGS\S* \((.*)\)$/i.exec(change) ?? [];
  const given = new Set(list.split(' ').filter(Boolean));
  for (const mail of mails) {
    // `+FLAGS.SILENT (\Seen)` on a mail with `\Flagged` leaves both, `-` takes the given ones
    // away, and no sign replaces the whole set. `mark` copies the result, so mails don't come to
    // share `given`.
    const flags =
      sign === '+' ? mail.flags.union(given) : sign === '-' ? mail.flags.difference(given) : given;
    mailbox.mark(mail, flags);
  }
  return 'OK';
}

/**
 * Looks at the first key only; one it doesn't know, such as `ALL`, finds every mail.
 */
function search(mailbox: Mailbox, [key, ...values]: string[]): StoredMail[] {
  const { mails } = mailbox;
  if (key?.toUpperCase() === 'UID') return mailbox.inSet(values[0] ?? '');
  if (key?.toUpperCase() === 'DELETED') return mails.filter(({ flags }) => flags.has('\\Deleted'));
  if (key?.toUpperCase() !== 'HEADER') return mails;
  const [name = '', value = ''] = values;
  return mails.filter(({ raw }) => {
    // Only the part before the first blank line counts, with folded lines joined, so that a value
    // broken over two lines is still found.
    const head = raw
      .toString('latin1')
      .split(/\r?\n\r?\n/, 1)[0]!
      .replace(/\r?\n[ \t]+/g, ' ');
    return head
      .split(/\r?\n/)
      .some(line => line.toLowerCase().startsWith(`${name.toLowerCase()}:`) && line.includes(value));
  });
}

/** The arguments of a command: atoms, quoted texts and literals; lists stay as they are. */
function readWords(text: string, literals: Buffer[]): string[] {
  let nextLiteral = 0;
  // The order of the alternatives matters: with `\S+` first, `"My Mail"` would fall into two
  // words. Each `{n}` stands for the next literal, in the order they came.
  return (text.match(/"(?:[^"\\]|\\.)*"|\{\d+\+?\}|\([^)]*\)|\S+/g) ?? []).map(word => {
    if (word.startsWith('"')) return word.slice(1, -1).replace(/\\(.)/g, '$1');
    return /^\{\d+\+?\}$/.test(word) ? literals[nextLiteral++]!.toString() : word;
  });
}
