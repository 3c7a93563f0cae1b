import { once } from 'node:events';
import type { AddressInfo, Socket } from 'node:net';
import { SMTPServer } from 'smtp-server';

/** When the line is lost: while somebody logs in, before the text, in the middle of it, or before the answer to it. */
export type SmtpMishap = 'login' | 'sender' | 'half the text' | 'answer';

export interface DeliveredMail {
  from: string;
  to: string[];
  source: string;
}

export type TestSmtpServer = Awaited<ReturnType<typeof startSmtpServer>>;

/** An SMTP server on the loopback interface that keeps what it takes. Names with `refused` in them get no mail. */
export async function startSmtpServer() {
  const mails: DeliveredMail[] = [];
  const sockets = new Set<Socket>();
  let mishap: SmtpMishap | null = null;
  let answer: { responseCode: number; message: string } | null = null;
  /** Those who wait for a word. */
  let waiting: (() => void)[] | null = null;

  /** Loses every line if this is the moment for it. */
  const isLost = (moment: SmtpMishap): boolean => {
    if (mishap !== moment) return false;
    mishap = null;
    for (const socket of sockets) socket.destroy();
    return true;
  };
  const server = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    disableReverseLookup: true,
    onAuth({ username, password }, _session, done) {
      if (isLost('login')) return;
      if (password === 'secret') done(null, { user: username });
      else done(new Error('wrong password'));
    },
    onMailFrom(_address, _session, done) {
      if (!isLost('sender')) done();
    },
    onRcptTo({ address }, _session, done) {
      done(address.includes('refused') ? new Error('no such user') : null);
    },
    onData(stream, { envelope }, done) {
      const chunks: Buffer[] = [];
      let isCut = false;
      stream.on('data', (chunk: Buffer) => {
        chunks.push(chunk);
        isCut ||= isLost('half the text');
      });
      stream.on('end', () => {
        if (isCut) return;
        if (answer)
          return done(Object.assign(new Error(answer.message), { responseCode: answer.responseCode }));
        const from = envelope.mailFrom ? envelope.mailFrom.address : '';
        const to = envelope.rcptTo.map(({ address }) => address);
        mails.push({ from, to, source: Buffer.concat(chunks).toString() });
        if (waiting) waiting.push(done);
        else if (!isLost('answer')) done();
      });
    },
  });
  server.on('error', () => {});
  server.server.on('connection', (socket: Socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });
  server.listen(0, '127.0.0.1');
  await once(server.server, 'listening');
  return {
    port: (server.server.address() as AddressInfo).port,
    mails,
    /** Takes mails without a word, until the answered function is called: then it says that it has them. */
    fallSilent(): () => void {
      waiting = [];
      return () => {
        for (const answer of waiting ?? []) answer();
        waiting = null;
      };
    },
    /** Lets the next line be lost at this moment. */
    lose(moment: SmtpMishap): void {
      mishap = moment;
    },
    /** Answers every text so, until it is told otherwise. */
    refuse(responseCode: number | null): void {
      answer = responseCode ? { responseCode, message: 'not this one' } : null;
    },
    [Symbol.asyncDispose]: async () => {
      for (const socket of sockets) socket.destroy();
      await new Promise<void>(resolve => server.close(() => resolve()));
    },
  };
}
