import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { MASK } from '../../shared/rules/mask.ts';

/** What live events tell of a server: its variables and headers hold keys, and whatever listens would keep them. */
export function withoutValues<Server extends McpServerEntry>(server: Server): Server {
  const { env, headers } = server;
  return { ...server, ...(env && { env: masked(env) }), ...(headers && { headers: masked(headers) }) };
}

const masked = (values: Record<string, string>) =>
  Object.fromEntries(Object.keys(values).map(name => [name, MASK]));
