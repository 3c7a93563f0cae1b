import { Agent, type AgentOptions } from 'node:http';
import { hostname, networkInterfaces } from 'node:os';

/** Servers close idle connections without a word, few of them before that. */
const SAFE_IDLE_MS = 4000;
/** A request that may arrive twice can be sent again, and keeps its connection over the work of a tool. */
const REPEATABLE_IDLE_MS = 20_000;

const agents = new Map<string, Agent>();

/** The connections for a request: by the proxy that the environment names, but directly to this computer. */
export async function roadTo(url: URL, isRepeatable: boolean): Promise<Agent> {
  const isLocal = isThisComputer(url.hostname);
  const key = [url.protocol, isLocal, isRepeatable].join();
  let agent = agents.get(key);
  if (!agent) {
    const options: AgentOptions = {
      keepAlive: true,
      timeout: isRepeatable ? REPEATABLE_IDLE_MS : SAFE_IDLE_MS,
      proxyEnv: isLocal ? undefined : proxies(process.env),
    };
    agent = url.protocol === 'https:' ? new (await import('node:https')).Agent(options) : new Agent(options);
    agents.set(key, agent);
  }
  return agent;
}

/** Many people write `127.0.0.1:7890`, which other programs take for an HTTP proxy as well. */
function proxies(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const withScheme = (proxy?: string) => (proxy && !proxy.includes('://') ? `http://${proxy}` : proxy);
  return {
    http_proxy: withScheme(env.http_proxy || env.HTTP_PROXY),
    https_proxy: withScheme(env.https_proxy || env.HTTPS_PROXY),
    no_proxy: env.no_proxy || env.NO_PROXY,
  };
}

/** A proxy can't reach this computer for us, whatever the environment says. */
export function isThisComputer(host: string): boolean {
  const name = host.replace(/^\[|\]$/g, '');
  if (/^(.+\.)?localhost$|^127\.|^0\.0\.0\.0$|^::1?$|^::ffff:(7f|127\.|0:0$)/.test(name)) return true;
  if (name === hostname().toLowerCase()) return true;
  return Object.values(networkInterfaces()).some(own => own?.some(({ address }) => address === name));
}
