import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Program } from '../../../shared/programs/program.ts';
import { CliError } from '../cli/managedProcess.ts';
import type { OfficialTool } from '../cli/officialTool.ts';
import { parseJsonOutput } from '../cli/output.ts';
import { explainLogin } from '../loginFailure.ts';
import { refusal } from '../refusals.ts';
import { safeError } from '../safeError.ts';
import { refreshIdentities } from './identities.ts';
import { safeConsoleUrl } from './links.ts';
import type { FeishuState } from './state.ts';

const SCOPE = 'contact:user.basic_profile:readonly';
const MAX_OUTPUT = 65_536;
/** The user may take so long to agree in the browser. */
const COMPLETION_MS = 360_000;
/** A link that is about to expire is replaced. */
const EXPIRES_SOON_MS = 15_000;
const PENDING = /authorization_pending/;
const EXPIRED = /20082|expired|过期|device_code is invalid|restart the device authorization flow/i;

interface DeviceAuthorisation {
  device_code: string;
  verification_url: string;
  /** Seconds. */
  expires_in: number;
  expires_at: string;
}

interface Account {
  tool: OfficialTool;
  state: () => FeishuState;
  /** Stores what has changed and tells of it. */
  note: (patch: Partial<FeishuState>) => void;
  /** Both the app and the user are signed in. */
  onConnected: () => void;
}

/** Signs in to Feishu: first the tool creates an app with its bot, then a user agrees to it in the browser. */
export class FeishuLogin {
  readonly #account: Account;
  #setup: Program | null = null;
  /** Proves that it was us who asked for the user's consent; it is neither stored nor shown. */
  #deviceCode: string | null = null;
  /** Ends the commands of the login that is under way. */
  #attempt = new AbortController();

  constructor(account: Account) {
    this.#account = account;
  }

  /** The first step is done as soon as the tool has a configuration. */
  hasApp(): boolean {
    return existsSync(join(this.#account.tool.configFolder, 'config.json'));
  }

  async begin(): Promise<void> {
    if (this.#setup) return;
    this.#account.tool.commands();
    if (this.hasApp()) {
      await this.#askUser('feishuBotNotReady');
      return;
    }
    this.#account.note({
      authStatus: 'unauthorized',
      botStatus: 'unauthorized',
      userStatus: 'missing',
      userLabel: null,
      loginStatus: 'waiting',
      lastError: null,
    });
    const setup = this.#account.tool.spawn(['config', 'init', '--new', '--lang', 'zh']);
    this.#setup = setup;
    const said = this.#followLink(setup);
    void setup.closed.then(({ code }) => this.#endSetup(setup, code, said()));
  }

  /** Shows the link that the tool prints; answers what else it has said. */
  #followLink({ process: { stdout, stderr } }: Program): () => string {
    let said = '';
    for (const output of [stdout!, stderr!]) {
      output.setEncoding('utf8').on('data', (piece: string) => {
        said = (said + piece).slice(-MAX_OUTPUT);
        const links = said.match(/https:\/\/[^\s"'<>]+/g) ?? [];
        const link = links.map(safeConsoleUrl).find(url => url !== null);
        if (link && link !== this.#account.state().verificationUrl)
          this.#account.note({ verificationUrl: link });
      });
    }
    return () => said;
  }

  async #endSetup(setup: Program, code: number | string | null, said: string): Promise<void> {
    if (this.#setup !== setup) return;
    this.#setup = null;
    try {
      if (code !== 0) throw explainLogin(said);
      await this.#askUser('feishuBotNotEffective');
    } catch (error) {
      this.#account.note({ loginStatus: 'idle', lastError: safeError(error) });
    }
  }

  /** Begins the second step, unless the first one has left no bot. */
  async #askUser(withoutBot: 'feishuBotNotReady' | 'feishuBotNotEffective'): Promise<void> {
    const { tool, state } = this.#account;
    await refreshIdentities(tool, state());
    if (state().botStatus !== 'authorized') {
      const failure = refusal(withoutBot);
      this.#account.note({ loginStatus: 'idle', lastError: failure.message });
      throw failure;
    }
    await this.#beginDeviceAuth();
  }

  async #beginDeviceAuth(): Promise<void> {
    const { signal } = this.#attempt;
    const command = ['auth', 'login', '--scope', SCOPE, '--no-wait', '--json'];
    const { stdout } = await this.#account.tool.run(command, { signal }).catch(error => {
      throw error instanceof CliError && error.isUnconnected ? refusal('loginUnreachable') : error;
    });
    const answer = parseJsonOutput<DeviceAuthorisation>(stdout);
    const { device_code: code, verification_url, expires_in = 0, expires_at = '' } = answer;
    const verificationUrl = safeConsoleUrl(verification_url);
    if (!code || !verificationUrl) throw refusal('feishuNoDeviceCode');
    const expiresAt = expires_in > 0 ? Date.now() + expires_in * 1000 : Date.parse(expires_at);
    this.#deviceCode = String(code);
    this.#account.note({
      loginStatus: 'waiting',
      verificationUrl,
      deviceAuthExpiresAt: Number.isNaN(expiresAt) ? null : new Date(expiresAt).toISOString(),
      lastError: null,
    });
  }

  /** Replaces a link that has expired, or whose code a restart has lost. */
  async renew(): Promise<void> {
    const { loginStatus, botStatus, deviceAuthExpiresAt } = this.#account.state();
    if (this.#setup || loginStatus !== 'waiting' || botStatus !== 'authorized') return;
    const isExpiring = deviceAuthExpiresAt && Date.parse(deviceAuthExpiresAt) - Date.now() <= EXPIRES_SOON_MS;
    if (!this.#deviceCode || isExpiring) await this.#beginDeviceAuth();
  }

  /** The user says that the consent is given. */
  async complete(): Promise<void> {
    const code = this.#deviceCode;
    if (!code) throw refusal('feishuNoSession');
    const { tool } = this.#account;
    const { signal } = this.#attempt;
    try {
      const command = ['auth', 'login', '--device-code', code, '--json'];
      await tool.run(command, { timeoutMs: COMPLETION_MS, signal });
    } catch (error) {
      signal.throwIfAborted();
      await this.#explainRefusal(error);
    }
    this.#deviceCode = null;
    this.#account.note({ verificationUrl: null, deviceAuthExpiresAt: null, loginStatus: 'idle' });
    await this.#verify();
    this.#account.note({ authStatus: 'authorized', loginStatus: 'connected', lastError: null });
    this.#account.onConnected();
  }

  async #explainRefusal(error: unknown): Promise<never> {
    const { message, stdout = '', stderr = '' } = error as CliError;
    if (EXPIRED.test([message, stdout, stderr].join('\n'))) {
      await this.#beginDeviceAuth().catch(failure => this.#fail(failure));
      throw refusal('feishuCodeExpired');
    }
    if (PENDING.test(stdout + stderr)) throw refusal('feishuPending');
    if (error instanceof CliError && error.isUnconnected) throw refusal('loginUnreachable');
    const consoleUrl = error instanceof CliError ? safeConsoleUrl(error.consoleUrl) : null;
    this.#account.note({ consoleUrl });
    return this.#fail(error);
  }

  async #verify(): Promise<void> {
    const { tool, state } = this.#account;
    try {
      await refreshIdentities(tool, state());
    } catch (error) {
      this.#fail(refusal('feishuVerificationFailed', { error: safeError(error) }));
    }
    const { botStatus, userStatus } = state();
    if (botStatus === 'authorized' && userStatus === 'authorized') return;
    this.#account.note({ loginStatus: 'idle' });
    this.#fail(refusal(botStatus === 'authorized' ? 'feishuNoUser' : 'feishuBotLost'));
  }

  /** Ends the creation of an app that is under way. */
  async stopSetup(): Promise<void> {
    const setup = this.#setup;
    this.#setup = null;
    await setup?.stop();
  }

  /** Forgets a login that is under way; whoever was signed in before still is. */
  async cancel(): Promise<void> {
    this.#attempt.abort(refusal('loginCancelled'));
    this.#attempt = new AbortController();
    this.#deviceCode = null;
    await this.stopSetup();
    const { userStatus } = this.#account.state();
    const loginStatus = userStatus === 'authorized' ? 'connected' : 'idle';
    this.#account.note({ loginStatus, verificationUrl: null, deviceAuthExpiresAt: null, lastError: null });
  }

  #fail(error: unknown): never {
    this.#account.note({ lastError: safeError(error, 1200) });
    throw error;
  }
}
