import { withoutKeys } from '../../shared/keys/index.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { MASK } from '../../shared/rules/mask.ts';

/** What live events tell of a server: whatever listens would keep the keys in its settings. */
export function withoutValues<Server extends McpServerEntry>(server: Server): Server {
  const { env, headers } = server;
  return {
    ...server,
    ...withoutKeys(server, () => false),
    ...(env && { env: masked(env) }),
    ...(headers && { headers: masked(headers) }),
  };
}

const masked = (values: Record<string, string>) =>
  Object.fromEntries(Object.keys(values).map(name => [name, MASK]));
