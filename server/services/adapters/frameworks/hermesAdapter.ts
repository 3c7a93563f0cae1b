import { homedir } from 'node:os';
import { isRecord } from '../../../shared/isRecord.ts';
import { fetchOutside, retell, rootCause } from '../../../shared/outside/index.ts';
import { runProgram } from '../../../shared/programs/runProgram.ts';
import { AskingAdapter, type Reply } from './askingAdapter.ts';
import type { AdapterMessage, AdapterOptions, ListedAgent } from './types.ts';
import { webAddress } from './webAddress.ts';

const PROBE_SILENCE_MS = 10_000;
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024;

interface HermesOptions extends AdapterOptions {
  /** The program, if it isn't on the search path. */
  hermesPath?: string;
  workingDir?: string;
}

interface HermesAgent extends ListedAgent {
  isDefault: boolean;
}

/**
 * Hermes is driven through its command-line program; each of its profiles is an agent. Of its API server, which is
 * taken where there is one, only the health is known.
 */
export class HermesAdapter extends AskingAdapter {
  readonly name = 'hermes';
  readonly type = 'hermes';
  protected readonly title = 'Hermes';
  /** Stands for Hermes without a profile. */
  protected readonly mainAgent = 'hermes-default';
  readonly #program: string;
  readonly #workingDir: string;
  readonly #token?: string;
  /** Null when the program is used. */
  #apiAddress: string | null;

  constructor({ hermesPath = 'hermes', workingDir = homedir(), url, token }: HermesOptions) {
    super();
    this.#program = hermesPath;
    this.#workingDir = workingDir;
    this.#token = token;
    this.#apiAddress = webAddress(url);
  }

  protected async reach(): Promise<void> {
    if (this.#apiAddress && (await this.#probe())) return;
    this.#apiAddress = null;
    // Not in the working directory: without that one, the program would seem to be missing.
    if ((await this.#try(['--help'], 5000, process.cwd())) === undefined) {
      throw new Error('Hermes CLI not found. Please install Hermes: pip install hermes-agent');
    }
    if (!(await this.#hasStatus())) throw new Error('Failed to get Hermes status');
  }

  async healthCheck(): Promise<boolean> {
    if (!this.ready) return false;
    return this.#apiAddress ? this.#probe() : this.#hasStatus();
  }

  async listAgents(): Promise<HermesAgent[]> {
    const profiles = await this.#list(['profile', 'list'], 'profile');
    const agents =
      profiles.length > 0 ? profiles : [{ id: this.mainAgent, name: 'Hermes Agent', isDefault: true }];
    return agents.map(({ id, name, isDefault }) => ({
      id: String(id || name),
      name: String(name || id),
      status: this.ready ? 'online' : 'offline',
      connected: this.ready,
      framework: this.type,
      isDefault: Boolean(isDefault),
    }));
  }

  protected async ask(agentId: string, { content, text }: AdapterMessage): Promise<Reply> {
    if (this.#apiAddress) throw new Error('API mode not implemented yet');
    const prompt = content || text;
    if (typeof prompt !== 'string') throw new Error('Hermes takes nothing but text');
    const profile = agentId && agentId !== this.mainAgent ? ['--profile', agentId] : [];
    const output = await this.#run([...profile, 'chat', '-q', prompt, '--quiet'], 300_000);
    const result = output.trim();
    this.pushReply(agentId || this.mainAgent, result);
    return { result };
  }

  listSessions(): Promise<Record<string, unknown>[]> {
    return this.#list(['sessions', 'list'], 'session');
  }

  async getTokenUsage(days = 7): Promise<unknown> {
    if (this.#apiAddress) return undefined;
    const output = await this.#try(['insights', '--days', String(days)], 15_000);
    return output === undefined ? undefined : (parseJson(output) ?? { raw: output });
  }

  async #probe(): Promise<boolean> {
    try {
      const headers = this.#token ? { Authorization: `Bearer ${this.#token}` } : undefined;
      const options = { headers, silenceMs: PROBE_SILENCE_MS };
      const response = await fetchOutside(`${this.#apiAddress}/health`, options).catch(error =>
        retell(error, { SILENT: 'API timeout' }),
      );
      await response.body?.cancel();
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      return true;
    } catch (error) {
      this.warn('The API server is not available:', rootCause(error).message);
      return false;
    }
  }

  async #hasStatus(): Promise<boolean> {
    return (await this.#try(['status'], 10_000)) !== undefined;
  }

  /** What a command lists, as JSON or as a table. */
  async #list(command: string[], heading: string): Promise<Record<string, unknown>[]> {
    const output = this.#apiAddress ? undefined : await this.#try(command, 10_000);
    if (output === undefined) return [];
    const list = parseJson(output);
    if (list === undefined) return readTable(output, heading);
    return Array.isArray(list) ? list.filter(isRecord) : [];
  }

  /** Undefined if the program fails, which is only logged. */
  async #try(args: string[], timeoutMs: number, cwd?: string): Promise<string | undefined> {
    try {
      return await this.#run(args, timeoutMs, cwd);
    } catch (error) {
      this.warn((error as Error).message);
      return undefined;
    }
  }

  /** What the program has printed. It is started without a shell, so each argument arrives as it is. */
  async #run(args: string[], timeoutMs: number, cwd = this.#workingDir): Promise<string> {
    const end = await runProgram(this.#program, args, { cwd, timeoutMs, keptBytes: MAX_OUTPUT_BYTES + 1 });
    if (typeof end === 'string' || end.hasTimedOut)
      throw new Error(`Hermes had not finished after ${timeoutMs / 1000} seconds`);
    if (end.code !== 0) {
      throw new Error(`Hermes failed (${end.code ?? end.signal}): ${end.stderr.trim() || 'no reason given'}`);
    }
    if (Buffer.byteLength(end.stdout) > MAX_OUTPUT_BYTES) throw new Error('Hermes has printed too much');
    return end.stdout;
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Reads one name a line, between headings and rules; a star marks the default. */
function readTable(output: string, heading: string): Record<string, unknown>[] {
  return output
    .split('\n')
    .map(line => line.trim())
    .filter(line => line !== '' && !line.startsWith('─') && !line.toLowerCase().includes(heading))
    .map(line => ({ name: line.replace('*', '').trim(), isDefault: line.includes('*') }))
    .filter(({ name }) => name !== '')
    .map(({ name, isDefault }) => ({ id: name, name, isDefault }));
}
