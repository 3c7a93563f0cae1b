export interface StoredMail {
  uid: number;
  flags: Set<string>;
  raw: Buffer;
  modseq: number;
  /** When it came, as IMAP writes it. */
  received: string;
  /** What the server says of its size, where that isn't the truth. */
  size?: number;
}

/** One folder of the test server. What changes it calls `tell` with the line that waiting clients get. */
export class Mailbox {
  path: string;
  /** Attributes as LIST names them, such as `\Sent` or `\Noselect`. */
  readonly attributes: string[];
  uidValidity = 1;
  uidNext = 1;
  modseq = 1;
  mails: StoredMail[] = [];
  readonly tell: (line: string) => void;

  constructor(path: string, attributes: string[], tell: (mailbox: Mailbox, line: string) => void) {
    this.path = path;
    this.attributes = attributes;
    this.tell = line => tell(this, line);
  }

  add(raw: Buffer | string, flags: Iterable<string> = []): StoredMail {
    this.modseq += 1;
    const mail = {
      uid: this.uidNext++,
      flags: new Set(flags),
      raw: Buffer.from(raw),
      modseq: this.modseq,
      received: '02-Mar-2026 10:00:05 +0000',
    };
    this.mails.push(mail);
    this.tell(`* ${this.mails.length} EXISTS`);
    return mail;
  }

  mark(mail: StoredMail, flags: Iterable<string>): void {
    this.modseq += 1;
    mail.modseq = this.modseq;
    mail.flags = new Set(flags);
    this.tell(`* ${this.mails.indexOf(mail) + 1} FETCH (UID ${mail.uid} FLAGS (${[...flags].join(' ')}))`);
  }

  /** Real servers may leave the number of the last change as it was. */
  remove(mail: StoredMail): void {
    const position = this.mails.indexOf(mail);
    if (position < 0) return;
    this.mails.splice(position, 1);
    this.tell(`* ${position + 1} EXPUNGE`);
  }

  /** The mails of a set such as `1:*` or `3,5:7`. */
  inSet(set: string): StoredMail[] {
    const last = this.mails.at(-1)?.uid ?? 0;
    const numberOf = (text: string) => (text === '*' ? last : Number(text));
    const ranges = set.split(',').map(range => {
      const [from = '', to = from] = range.split(':');
      return [numberOf(from), numberOf(to)].sort((a, b) => a - b) as [number, number];
    });
    return this.mails.filter(({ uid }) => ranges.some(([from, to]) => uid >= from && uid <= to));
  }
}
