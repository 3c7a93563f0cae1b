import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { refusal } from '../refusals.ts';
import { ManagedCli } from './managedCli.ts';
import { type CliResult, ManagedProcess, type RunOptions } from './managedProcess.ts';
import type { CliDescriptor } from './releases.ts';

const COMMAND_MS = 45_000;

interface ToolPlace {
  /** The folder of the connector. */
  folder: string;
  descriptor: CliDescriptor;
  /** Tells the tool its configuration folder. */
  variable: string;
  /** What is answered while there is no tool. */
  notInstalled: Parameters<typeof refusal>[0];
}

/** The official tool of a platform as its connector uses it. */
export class OfficialTool {
  readonly cli: ManagedCli;
  /** Where the tool keeps its settings and credentials. */
  readonly configFolder: string;
  readonly #folder: string;
  readonly #variable: string;
  readonly #notInstalled: Parameters<typeof refusal>[0];
  #commands: ManagedProcess | null = null;

  constructor({ folder, descriptor, variable, notInstalled }: ToolPlace) {
    this.#folder = folder;
    this.#variable = variable;
    this.#notInstalled = notInstalled;
    this.configFolder = join(folder, 'config');
    this.cli = new ManagedCli(join(folder, 'cli'), descriptor, binary => this.#runnerOf(binary));
  }

  /** Runs one command. It reads and writes files in its working folder, which is an empty one unless another is named. */
  run(args: string[], options: RunOptions = {}): Promise<CliResult> {
    return this.commands().run(args, { timeoutMs: COMMAND_MS, cwd: this.#idleFolder(), ...options });
  }

  /** Starts a command that goes on. */
  spawn(args: string[], cwd = this.#idleFolder()) {
    return this.commands().spawn(args, { cwd });
  }

  /** Ends all commands that run. */
  async stopAll(): Promise<void> {
    await this.#commands?.stopAll();
  }

  /** Runs the version that is in use now. */
  commands(): ManagedProcess {
    const active = this.cli.current();
    if (!active) throw refusal(this.#notInstalled);
    if (this.#commands?.executable !== active.binary) this.#commands = this.#runnerOf(active.binary);
    mkdirSync(this.configFolder, { recursive: true, mode: 0o700 });
    return this.#commands;
  }

  #runnerOf(binary: string): ManagedProcess {
    mkdirSync(this.configFolder, { recursive: true, mode: 0o700 });
    return new ManagedProcess(binary, { [this.#variable]: this.configFolder });
  }

  #idleFolder(): string {
    const folder = join(this.#folder, 'files');
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return folder;
  }
}
