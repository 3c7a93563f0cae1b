import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { atMost } from '../../../shared/atMost.ts';
import { readJsonFile, writeJsonFile } from '../../../storage/jsonFile.ts';
import { askLogin, requestCode } from './api.ts';
import { writeQrCode } from './qrCode.ts';
import type { WeixinCredentials } from './records.ts';

const CODE_LASTS_MS = 5 * 60_000;
/** The service holds the question; whoever asks here hears what is known meanwhile. */
const ANSWER_MS = 1000;

interface PendingLogin {
  /** The ticket of the code. */
  qrcode: string;
  startedAt: number;
  /** Where the service wants to be asked. */
  baseUrl?: string;
}

export type LoginResult = 'waiting' | 'confirmed' | 'expired' | (string & {});

/** Hears of it as soon as the service knows who has scanned the code; `before`: the login until then. */
type Confirmed = (credentials: WeixinCredentials, before: WeixinCredentials | null) => void;

/** The login by a code that the user scans. Its files lie in the connector's folder. */
export class WeixinLogin {
  readonly #file: string;
  readonly #credentials: string;
  readonly qrFile: string;
  readonly #onConfirmed: Confirmed;
  #question: { settled: Promise<void>; controller: AbortController } | null = null;
  #result: LoginResult = 'waiting';
  #failure: unknown = null;

  constructor(folder: string, onConfirmed: Confirmed) {
    this.#onConfirmed = onConfirmed;
    this.#file = join(folder, 'login.json');
    this.#credentials = join(folder, 'credentials.json');
    this.qrFile = join(folder, 'login-qr.png');
  }

  credentials(): WeixinCredentials | null {
    const stored = readJsonFile<Partial<WeixinCredentials>>(this.#credentials, () => ({}));
    return stored.token ? (stored as WeixinCredentials) : null;
  }

  isPending(): boolean {
    return Boolean(this.#pending().qrcode);
  }

  /** The service wants the digits that the phone shows. */
  get wantsDigits(): boolean {
    return this.isPending() && this.#result === 'need_verifycode';
  }

  /** Makes a new code, which takes the place of an earlier one. */
  async create(): Promise<void> {
    const { ticket, content } = await requestCode();
    this.#forgetQuestion();
    await writeQrCode(this.qrFile, content);
    writeJsonFile(this.#file, { qrcode: ticket, startedAt: Date.now() }, { ownerOnly: true });
  }

  /** How far the login is. The service is asked only once at a time, unless there are digits to give it. */
  async poll(digits?: string, patienceMs = ANSWER_MS): Promise<LoginResult> {
    const pending = this.#pending();
    if (!pending.qrcode) return this.#result;
    if (Date.now() - pending.startedAt > CODE_LASTS_MS) return this.#end('expired');
    if (digits) this.#forgetQuestion();
    this.#question ??= this.#ask(pending, digits);
    await atMost(patienceMs, this.#question.settled);
    const failure = this.#failure;
    this.#failure = null;
    if (failure) throw failure;
    return this.#result;
  }

  #ask(pending: PendingLogin, digits?: string) {
    const controller = new AbortController();
    const { signal } = controller;
    const question = { controller, settled: Promise.resolve() };
    question.settled = askLogin({ ticket: pending.qrcode, baseUrl: pending.baseUrl }, digits, signal)
      .then(answer => {
        // An answer about an earlier code changes nothing.
        if (!signal.aborted && answer) this.#take(answer, pending);
      })
      .catch(error => {
        if (!signal.aborted) this.#failure = error;
      })
      .finally(() => {
        if (this.#question === question) this.#question = null;
      });
    return question;
  }

  #take(answer: Record<string, unknown>, pending: PendingLogin): void {
    const status = String(answer.status ?? 'wait');
    if (status === 'confirmed') this.#confirm(answer, pending);
    else if (status === 'expired') this.#end('expired');
    else this.#result = status === 'wait' ? 'waiting' : status;
    if (status === 'scaned_but_redirect' && answer.redirect_host) {
      const host = String(answer.redirect_host);
      const baseUrl = host.includes('://') ? host : `https://${host}`;
      writeJsonFile(this.#file, { ...pending, baseUrl }, { ownerOnly: true });
    }
  }

  #confirm(answer: Record<string, unknown>, { baseUrl }: PendingLogin): void {
    const credentials: WeixinCredentials = {
      token: String(answer.bot_token),
      ilink_bot_id: String(answer.ilink_bot_id),
      ilink_user_id: String(answer.ilink_user_id),
      baseUrl: answer.baseurl ? String(answer.baseurl) : baseUrl,
    };
    const before = this.credentials();
    writeJsonFile(this.#credentials, credentials, { ownerOnly: true });
    this.#end('confirmed');
    this.#onConfirmed(credentials, before);
  }

  #end(result: LoginResult): LoginResult {
    rmSync(this.#file, { force: true });
    this.#result = result;
    return result;
  }

  #forgetQuestion(): void {
    this.#question?.controller.abort();
    this.#question = null;
    this.#result = 'waiting';
    this.#failure = null;
  }

  /** Gives up the code; whoever was connected before still is. */
  cancel(): void {
    this.#forgetQuestion();
    for (const file of [this.#file, this.qrFile]) rmSync(file, { force: true });
  }

  logout(): void {
    this.cancel();
    rmSync(this.#credentials, { force: true });
  }

  #pending(): PendingLogin {
    return readJsonFile(this.#file, () => ({ qrcode: '', startedAt: 0 }));
  }
}
