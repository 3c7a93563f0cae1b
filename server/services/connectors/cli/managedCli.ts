import { randomBytes } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join, sep } from 'node:path';
import type { CliVersions } from '../../../shared/records/connectors.ts';
import { renameSync } from '../../../shared/rename.ts';
import { readJsonFile, writeJsonFile } from '../../../storage/jsonFile.ts';
import { refusal } from '../refusals.ts';
import type { ManagedProcess } from './managedProcess.ts';
import { type CliDescriptor, type CliRelease, firstOf } from './releases.ts';
import { isMissing, openToolSource, type ToolSource } from './source.ts';
import { findBinary, unpackArchive, verifyArchive } from './unpack.ts';

const CHECK_MS = 10_000;
const MAX_VERSION_OUTPUT = 64 * 1024;
const MAX_HELP_OUTPUT = 256 * 1024;

/** Which version of a tool is in use, as `current.json` says. */
export interface ActiveCli {
  version: string;
  binary: string;
  previousVersion: string | null;
  activatedAt: string;
  versionOutput?: string;
}

/** The official tool of one platform: several versions side by side, of which one is in use. */
export class ManagedCli {
  readonly #folder: string;
  readonly #versions: string;
  readonly #pointer: string;
  readonly #tool: CliDescriptor;
  readonly #runner: (executable: string) => ManagedProcess;
  readonly #openSource: () => ToolSource;
  readonly #installs = new Map<string, Promise<ActiveCli>>();

  constructor(
    folder: string,
    tool: CliDescriptor,
    runner: (executable: string) => ManagedProcess,
    openSource = () => openToolSource(),
  ) {
    this.#folder = folder;
    this.#versions = join(folder, 'versions');
    this.#pointer = join(folder, 'current.json');
    this.#tool = tool;
    this.#runner = runner;
    this.#openSource = openSource;
  }

  /** The version in use; null when none is, or when its tool isn't where it belongs. */
  current(): ActiveCli | null {
    try {
      const pointer = readJsonFile(this.#pointer, () => ({}) as ActiveCli);
      const binary = realpathSync(pointer.binary);
      const isOwn = binary.startsWith(realpathSync(this.#versions) + sep) && statSync(binary).isFile();
      return isOwn && isVersion(pointer.version) ? { ...pointer, binary } : null;
    } catch {
      return null;
    }
  }

  getStatus(): CliVersions {
    const { version: current = null, previousVersion: previous = null } = this.current() ?? {};
    return { installed: this.#installed(), current, previous, baseline: this.#tool.baseline };
  }

  async checkUpdate(): Promise<{ current: string | null; latest: string; updateAvailable: boolean }> {
    const { version: latest } = await this.#resolve('latest', this.#openSource());
    const current = this.current()?.version ?? null;
    return { current, latest, updateAvailable: latest !== current };
  }

  /**
   * Fetches a version, unless it is there, and puts it into use. Makers withdraw versions, or never publish them: in place
   * of the one with which the connector was tried, the newest one is then taken.
   */
  async install(version = this.#tool.baseline): Promise<ActiveCli> {
    const source = this.#openSource();
    const release = await this.#resolve(version, source).catch(error => {
      if (version !== this.#tool.baseline || !isMissing(error)) throw error;
      return this.#resolve('latest', source);
    });
    let install = this.#installs.get(release.version);
    if (!install) {
      install = this.#installRelease(release, source).finally(() => this.#installs.delete(release.version));
      this.#installs.set(release.version, install);
    }
    return install;
  }

  async activate(version: unknown): Promise<ActiveCli> {
    if (!isVersion(version)) throw refusal('badVersion');
    const folder = join(this.#versions, version);
    const binary = existsSync(folder) && findBinary(folder, this.#tool.binary);
    if (!binary) throw refusal('versionMissing');
    return this.#use(version, binary, await this.#verify(binary));
  }

  /** Goes back to the version that was in use before; a second time, it comes back to this one. */
  async rollback(): Promise<ActiveCli> {
    const before = this.current();
    if (!before?.previousVersion) throw refusal('noPreviousVersion');
    return this.activate(before.previousVersion);
  }

  async #resolve(version: string, source: ToolSource): Promise<CliRelease> {
    if (!isVersion(version)) throw refusal('badVersion');
    const release = await this.#tool.resolve(version, source);
    if (!isVersion(release.version)) throw refusal('badOfficialVersion');
    return release;
  }

  async #installRelease(release: CliRelease, source: ToolSource): Promise<ActiveCli> {
    const { version, urls, integrity, archiveType } = release;
    const folder = join(this.#versions, version);
    if (existsSync(folder)) {
      if (!findBinary(folder, this.#tool.binary)) throw refusal('versionDamaged');
      return this.activate(version);
    }
    const random = randomBytes(5).toString('hex');
    const staging = join(this.#folder, `.staging-${version}-${random}`);
    const archive = join(this.#folder, `.download-${version}-${random}`);
    mkdirSync(staging, { recursive: true, mode: 0o700 });
    try {
      await firstOf(urls, async url => {
        await source.download(url, archive);
        await verifyArchive(archive, integrity);
      });
      await unpackArchive(archive, staging, archiveType);
      const binary = findBinary(staging, this.#tool.binary);
      if (!binary) throw refusal('toolMissing');
      chmodSync(binary, 0o700);
      const versionOutput = await this.#verify(binary);
      mkdirSync(this.#versions, { recursive: true, mode: 0o700 });
      // From now on the version exists: only what has passed every check gets here.
      renameSync(staging, folder);
      return this.#use(
        version,
        binary.replace(staging, () => folder),
        versionOutput,
      );
    } finally {
      for (const path of [staging, archive]) await rm(path, { recursive: true, force: true });
    }
  }

  /** Fails unless the tool runs and offers what the connector needs of it; answers what it says of its version. */
  async #verify(binary: string): Promise<string> {
    const tool = this.#runner(binary);
    const { stdout } = await tool.run(['--version'], { timeoutMs: CHECK_MS, maxOutput: MAX_VERSION_OUTPUT });
    for (const [args, ...mentioned] of this.#tool.checks) {
      const help = await tool.run(args, { timeoutMs: CHECK_MS, maxOutput: MAX_HELP_OUTPUT });
      const missing = mentioned.find(text => !`${help.stdout}\n${help.stderr}`.includes(text));
      if (missing) throw refusal('toolIncompatible', { missing });
    }
    return stdout.trim().slice(0, 200);
  }

  #use(version: string, binary: string, versionOutput: string): ActiveCli {
    const before = this.current();
    const previousVersion = (before?.version === version ? before.previousVersion : before?.version) ?? null;
    const active = { version, binary, previousVersion, activatedAt: new Date().toISOString(), versionOutput };
    writeJsonFile(this.#pointer, active, { ownerOnly: true });
    return active;
  }

  #installed(): string[] {
    try {
      return readdirSync(this.#versions).filter(isVersion).sort();
    } catch {
      return [];
    }
  }
}

/** A version is also the name of its folder. */
const isVersion = (version: unknown): version is string =>
  typeof version === 'string' && /^[a-z\d][\w.-]{0,63}$/i.test(version);
