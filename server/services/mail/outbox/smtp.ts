import { Readable } from 'node:stream';
import type SMTPConnection from 'nodemailer/lib/smtp-connection';
import { accountAuth } from '../connections/login.ts';
import { connectThrough } from '../connections/tunnel.ts';
import type { AccountRow } from '../database/rows.ts';
import type { MailBase } from '../types.ts';

const TIMEOUT_MS = 15_000;
const CHUNK_BYTES = 64 * 1024;

export interface Envelope {
  from: string;
  to: string[];
}

export interface Delivery {
  /** The id that the server has given the message, if it told one. */
  serverMessageId?: string;
  /** The recipients that it refused while it took the message for others. */
  refused: string[];
}

interface SmtpOptions {
  /** The longest wait for a word of the server. */
  socketTimeout: number;
  /** Closes the connection, whatever it is doing. */
  signal: AbortSignal;
}

/** One connection to an account's SMTP server, for one piece of work. */
export class SmtpClient {
  readonly #connection: SMTPConnection;
  readonly #signal: AbortSignal;
  /** Whether any of the text went out: from then on only an answer tells whether the message was taken. */
  hasTextLeft = false;

  private constructor(connection: SMTPConnection, signal: AbortSignal) {
    this.#connection = connection;
    this.#signal = signal;
    signal.addEventListener('abort', this.close);
    // Whoever waits hears of it; nobody may be waiting.
    connection.on('error', () => {});
  }

  /** Connects and logs in. */
  static async open(
    { secrets, proxy }: Pick<MailBase, 'secrets' | 'proxy'>,
    account: AccountRow,
    { socketTimeout, signal }: SmtpOptions,
  ): Promise<SmtpClient> {
    const { smtp_host: host, smtp_port: port, smtp_tls: hasTls } = account;
    const login = accountAuth(account, secrets);
    const [{ default: Connection }, proxyUrl] = await Promise.all([
      import('nodemailer/lib/smtp-connection'),
      proxy.resolve(host, port),
    ]);
    const tunnel = proxyUrl && (await connectThrough(proxyUrl, host, port, TIMEOUT_MS));
    const connection = new Connection({
      host,
      port,
      secure: port === 465 && hasTls === 1,
      requireTLS: hasTls === 1,
      connectionTimeout: TIMEOUT_MS,
      greetingTimeout: TIMEOUT_MS,
      socketTimeout,
      ...(tunnel && { connection: tunnel }),
    });
    const client = new SmtpClient(connection, signal);
    try {
      signal.throwIfAborted();
      await client.#do(done => connection.connect(done));
      await client.#do(done => connection.login(login, done));
      return client;
    } catch (error) {
      client.close();
      throw error;
    }
  }

  async send(envelope: Envelope, message: Buffer): Promise<Delivery> {
    // The connection asks for the text once the server is ready to take it.
    const text = Readable.from(this.#watched(message), { objectMode: false });
    const { rejected, serverMessageId } = await this.#do<SMTPConnection.SentMessageInfo>(done =>
      this.#connection.send({ ...envelope, size: message.length }, text, done),
    );
    return { serverMessageId, refused: rejected.map(String) };
  }

  readonly close = (): void => {
    this.#signal.removeEventListener('abort', this.close);
    this.#connection.close();
  };

  *#watched(message: Buffer): Generator<Buffer> {
    this.hasTextLeft = true;
    for (let start = 0; start < message.length; start += CHUNK_BYTES) {
      yield message.subarray(start, start + CHUNK_BYTES);
    }
  }

  /** The library forgets what is under way when the connection ends, and answers nobody. */
  async #do<Result>(start: (done: (error?: Error | null, result?: Result) => void) => void): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    const lose = () => reject(Object.assign(new Error('The connection was closed'), { code: 'ECONNECTION' }));
    this.#connection.once('error', reject).once('end', lose);
    try {
      start((error, result) => (error ? reject(error) : resolve(result as Result)));
      return await promise;
    } finally {
      this.#connection.off('error', reject).off('end', lose);
    }
  }
}
