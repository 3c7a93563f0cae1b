import registryUrl from 'registry-url';
import { CLI_MIRROR_URL } from '../../../config.ts';
import {
  type Fetch,
  fetchOutside,
  OutsideFault,
  readJson,
  saveToFile,
} from '../../../shared/outside/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { refusal } from '../refusals.ts';

export const CODE_HOST_URL = 'https://github.com/';
const CODE_HOSTS = [
  'github.com',
  'api.github.com',
  'objects.githubusercontent.com',
  'release-assets.githubusercontent.com',
];
const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REQUESTS = 6;
const SILENCE_MS = 60_000;
const MAX_ARCHIVE_BYTES = 250 * 1024 * 1024;

/** Where the makers of the official tools publish them; nothing is fetched from anywhere else. */
export interface ToolSource {
  /** The package registry that this computer uses. */
  registry: string;
  /** A copy of the code-hosting service's files, which is asked first. */
  mirror: string;
  fetchJson: (url: string | URL) => Promise<unknown>;
  fetchText: (url: string | URL) => Promise<string>;
  /** Saves a file; one that doesn't arrive whole isn't kept. */
  download: (url: string | URL, file: string) => Promise<void>;
}

/** The source doesn't have what was asked for. */
export const isMissing = (error: unknown) => error instanceof Refusal && error.details?.status === 404;

export function openToolSource(fetch: Fetch = fetchOutside): ToolSource {
  const registry = registryUrl();
  const configured = [registry, CLI_MIRROR_URL].filter(Boolean).map(url => new URL(url));

  /** Mirrors hand out their files by a host of their own. */
  const isOfficial = ({ protocol, host, origin }: URL) =>
    configured.some(own => own.origin === origin) ||
    (protocol === 'https:' &&
      (CODE_HOSTS.includes(host) || configured.some(own => own.host.replace(/^[^.]+/, 'cdn') === host)));

  async function request(url: string | URL, accept = '*/*'): Promise<Response> {
    let next = new URL(url);
    for (let asked = 0; asked < MAX_REQUESTS; asked++) {
      if (!isOfficial(next)) throw refusal('unofficialSource', { host: next.host });
      const headers = { 'User-Agent': 'Vantrel-Connector/1.0', Accept: accept };
      const answer = await fetch(next, { redirect: 'manual', headers, silenceMs: SILENCE_MS });
      const location = answer.headers.get('location');
      if (!REDIRECTS.includes(answer.status) || !location) {
        if (answer.ok) return answer;
        await answer.body?.cancel();
        throw refusal('sourceFailed', { status: answer.status });
      }
      await answer.body?.cancel();
      next = new URL(location, next);
    }
    throw refusal('tooManyRedirects');
  }

  return {
    registry,
    mirror: CLI_MIRROR_URL,
    fetchJson: async url => readJson(await request(url, 'application/json')),
    fetchText: async url => (await request(url)).text(),
    async download(url, file) {
      const answer = await request(url);
      if (!answer.body) throw refusal('noArchive');
      await saveToFile(answer, file, MAX_ARCHIVE_BYTES).catch(error => {
        throw error instanceof OutsideFault && error.code === 'TOO_LARGE'
          ? refusal('archiveTooLarge')
          : error;
      });
    },
  };
}
