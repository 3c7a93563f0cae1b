/*
 * Passes each request to the host with the given id. Operations that a host may lack go through
 * one check first, which refuses with a reason of its own for each. The start and the end of the
 * backend go to all hosts at once, and there a host that fails is logged without holding back the
 * others.
 */
import { atMost } from '../../shared/atMost.ts';
import type { ConnectorStatus, QueueView } from '../../shared/records/connectors.ts';
import type { CliResult } from './cli/managedProcess.ts';
import { refusal } from './refusals.ts';
import type { ConnectorHost, ConnectorSession, OperatorOptions } from './types.ts';

/** All parts of the backend together have eight seconds to end. */
const STOP_MS = 3000;
/**
 * Two minutes, handed to the host as the timeout of one command.
 */
const AGENT_COMMAND_MS = 120_000;

/** The way to the connectors for routes and tools. What a platform doesn't offer is refused. */
export class ConnectorManager {
  readonly #hosts: ConnectorHost[];

  constructor(hosts: ConnectorHost[]) {
    this.#hosts = hosts;
  }

  /**
   * Throws at once for an id that no host has, with status 404 in place of the usual 400.
   */
  get(id: string): ConnectorHost {
    const host = this.#hosts.find(known => known.id === id);
    if (!host) throw refusal('unknown', {}, 404);
    return host;
  }

  list = (): ConnectorStatus[] => this.#hosts.map(host => host.getStatus());

  /** Takes up what the last run has left, and starts the connectors that are enabled. */
  async prepare(): Promise<void> {
    await this.#each(host => host.prepare(), '恢复失败');
  }

  /** Ends all connectors, which go on at the next start of the backend. */
  async stopAll(): Promise<void> {
    await this.#each(host => atMost(STOP_MS, host.stop({ disable: false })), '停止失败');
  }

  async #each(work: (host: ConnectorHost) => Promise<void>, failure: string): Promise<void> {
    // Each host gets its own `catch`, so `Promise.all` waits for all of them and doesn't reject at
    // the first failure.
    const attempt = (host: ConnectorHost) =>
      work(host).catch(error => console.warn(`[Connectors] ${host.id} ${failure}: ${error.message}`));
    await Promise.all(this.#hosts.map(attempt));
  }

  /**
   * `async` turns the throw of `get` into a rejection, and as arrow functions these keep `this`
   * when they are passed on alone. Unlike `stopAll`, `stop` disables the connector, so it stays
   * off after a restart.
   */
  start = async (id: string) => this.get(id).start();
  stop = async (id: string) => this.get(id).stop({ disable: true });
  login = async (id: string) => this.get(id).beginLogin();
  logout = async (id: string) => this.get(id).logout();

  /**
   * A host without polling isn't refused: its present status is the answer, and the code is
   * ignored.
   */
  async pollLogin(id: string, code?: string): Promise<ConnectorStatus> {
    const host = this.get(id);
    return host.pollLogin ? host.pollLogin(code) : host.getStatus();
  }

  cancelLogin = async (id: string) => this.get(id).cancelLogin();
  completeLogin = async (id: string) => this.#offering(id, 'completeLogin', 'noCompletion').completeLogin();
  configure = async (id: string, patch: Record<string, unknown>) =>
    this.#offering(id, 'configure', 'noRouting').configure(patch);

  /**
   * Without a queue the answer is an empty one, so a caller needs no case for such platforms. An
   * unknown id still throws, and here directly, as this method isn't async.
   */
  queue(id: string): QueueView {
    return this.get(id).queue?.() ?? { pending: [], deadLetters: [] };
  }
  pending = async (id: string, action: unknown, key: string, options: OperatorOptions) =>
    this.#offering(id, 'pending', 'noRecovery').pending(action, key, options);
  clearDeadLetters = async (id: string, options: OperatorOptions) =>
    this.#offering(id, 'clearDeadLetters', 'noClearing').clearDeadLetters(options);

  install = async (id: string, version?: string) =>
    this.#offering(id, 'install', 'noInstaller').install(version);
  checkUpdate = async (id: string) => this.#offering(id, 'checkUpdate', 'noUpdates').checkUpdate();
  activate = async (id: string, version: unknown) =>
    this.#offering(id, 'activate', 'noVersions').activate(version);
  rollback = async (id: string) => this.#offering(id, 'rollback', 'noRollback').rollback();

  sessions = async (id: string): Promise<ConnectorSession[]> =>
    this.#offering(id, 'listSessions', 'noSessions').listSessions();
  send = async (id: string, chatId: unknown, text: unknown) =>
    this.#offering(id, 'sendMessage', 'noSending').sendMessage(chatId, text);
  /** For agents, with the files of the folder. */
  runCli = async (id: string, args: string[], cwd: string): Promise<CliResult> =>
    this.#offering(id, 'run', 'noTool').run(args, { cwd, timeoutMs: AGENT_COMMAND_MS });

  /**
   * The cast calls all optional methods present, but only `operation` has been looked at: call
   * just that one on the result. For a host without `sendMessage`, `send` rejects with
   * `noSending`.
   */
  #offering(id: string, operation: keyof ConnectorHost, why: Parameters<typeof refusal>[0]) {
    const host = this.get(id);
    if (!host[operation]) throw refusal(why);
    return host as Required<ConnectorHost>;
  }
}
