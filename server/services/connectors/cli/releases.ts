import { isRecord } from '../../../shared/isRecord.ts';
import { refusal } from '../refusals.ts';
import { CODE_HOST_URL, type ToolSource } from './source.ts';

/** One version of an official tool for this computer. */
export interface CliRelease {
  version: string;
  /** Where its archive is, the best place first. */
  urls: string[];
  /** What the archive must be: the algorithm, `-` and the digest in base64. */
  integrity: string;
  archiveType: 'tgz' | 'zip';
}

/** What a tool must be able to do: the command, and what its help must mention. */
type Check = [args: string[], ...mentioned: string[]];

export interface CliDescriptor {
  /** The file name of the tool, on Windows with `.exe`. */
  binary: string;
  /** The version with which the connector was tried. */
  baseline: string;
  checks: Check[];
  resolve: (version: string, source: ToolSource) => Promise<CliRelease>;
}

type Platforms = Record<string, string>;

const WECOM_PACKAGES: Platforms = {
  'darwin-arm64': '@wecom/cli-darwin-arm64',
  'darwin-x64': '@wecom/cli-darwin-x64',
  'win32-x64': '@wecom/cli-win32-x64',
  'linux-x64': '@wecom/cli-linux-x64',
  'linux-arm64': '@wecom/cli-linux-arm64',
};

const FEISHU_ASSETS: Platforms = {
  'darwin-arm64': 'darwin-arm64.tar.gz',
  'darwin-x64': 'darwin-amd64.tar.gz',
  'win32-x64': 'windows-amd64.zip',
  'linux-x64': 'linux-amd64.tar.gz',
  'linux-arm64': 'linux-arm64.tar.gz',
};

export const wecomDescriptor: CliDescriptor = {
  binary: 'wecom-cli',
  baseline: '1.3.4',
  checks: [
    [['message', 'aibot', 'sessions', 'list', '--help']],
    [['message', 'aibot', 'send', '--help'], '--json'],
    [['chat', 'messages', 'list', '--help'], '--begin-time', '--end-time', '--chat-id'],
  ],
  async resolve(wanted, source) {
    const { version, dist } = await describePackage(forThisPlatform(WECOM_PACKAGES), wanted, source);
    if (!version || !dist?.tarball || !dist.integrity) throw refusal('packageIncomplete');
    return { version, urls: [dist.tarball], integrity: dist.integrity, archiveType: 'tgz' };
  },
};

export const feishuDescriptor: CliDescriptor = {
  binary: 'lark-cli',
  baseline: '1.0.99',
  checks: [
    [['event', 'consume', '--help']],
    [['event', 'stop', '--help']],
    [['im', '+messages-send', '--help'], '--chat-id', '--text', '--idempotency-key'],
  ],
  async resolve(wanted, source) {
    const suffix = forThisPlatform(FEISHU_ASSETS);
    const described = await describePackage('@larksuite/cli', wanted, source);
    const version = String(described.version ?? '').replace(/^v/, '');
    if (!version) throw refusal('packageWithoutVersion');
    const asset = `lark-cli-${version}-${suffix}`;
    const folders = [
      source.mirror && new URL(`-/binary/lark-cli/v${version}/`, withSlash(source.mirror)).href,
      `${CODE_HOST_URL}larksuite/cli/releases/download/v${version}/`,
    ].filter(Boolean);
    const sums = await firstOf(folders, folder => source.fetchText(`${folder}checksums.txt`));
    return {
      version,
      urls: folders.map(folder => folder + asset),
      integrity: integrityOf(asset, sums),
      archiveType: suffix.endsWith('.zip') ? 'zip' : 'tgz',
    };
  },
};

function forThisPlatform(platforms: Platforms): string {
  const key = `${process.platform}-${process.arch}`;
  const found = platforms[key];
  if (!found) throw refusal('noToolForPlatform', { key });
  return found;
}

interface PackageDescription {
  version?: string;
  dist?: { tarball?: string; integrity?: string };
}

async function describePackage(
  name: string,
  version: string,
  source: ToolSource,
): Promise<PackageDescription> {
  const url = new URL(`${name.replace('/', '%2F')}/${version}`, withSlash(source.registry));
  const described = await source.fetchJson(url);
  return isRecord(described) ? described : {};
}

const withSlash = (url: string) => (url.endsWith('/') ? url : `${url}/`);

/** What the first place gives that gives anything; the last failure if none does. */
export async function firstOf<Result>(
  places: string[],
  ask: (place: string) => Promise<Result>,
): Promise<Result> {
  let failure: unknown;
  for (const place of places) {
    try {
      return await ask(place);
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

/** The digest that a list of checksums has for a file, whose name may have a star before it. */
function integrityOf(file: string, checksums: string): string {
  const entries = checksums.split('\n').map(line => line.trim().split(/\s+/));
  const digest = entries.find(([, name]) => name?.replace(/^\*/, '') === file)?.[0] ?? '';
  if (!/^[0-9a-f]{64}$/i.test(digest)) throw refusal('noChecksum');
  return `sha256-${Buffer.from(digest, 'hex').toString('base64')}`;
}
