import type { McpServerEntry } from '../records/runtime.ts';
import { MASK } from '../rules/mask.ts';
import { valueWithoutKeys } from './envKeys.ts';
import { TOKENS } from './tokens.ts';
import { withoutKeys, withoutKeysIn } from './withoutKeys.ts';

/** Shorter ones may be parts of other words. */
const LONG_KEY = 8;
const SHORTEST_KEY = 3;

/** Hides the keys and passwords that an MCP server was given in what it says; the rest stays. */
export function hideKeys(text: string, server: McpServerEntry): string {
  const keys = [...new Set(keysOf(server).flatMap(formsOf))].filter(key => key.length >= SHORTEST_KEY);
  return keys
    .toSorted((one, other) => other.length - one.length)
    .reduce((rest, key) => {
      if (key.length >= LONG_KEY) return rest.replaceAll(key, MASK);
      return rest.replace(new RegExp(`(?<![\\w-])${RegExp.escape(key)}(?![\\w-])`, 'g'), MASK);
    }, text)
    .replace(/(:\/\/[^\s/:@]*:)[^\s/]+(?=@)/g, `$1${MASK}`)
    .replace(TOKENS, MASK);
}

function keysOf(server: McpServerEntry): string[] {
  const keys: string[] = [];
  const take = (key: string) => keys.push(key) > 0;
  withoutKeys(server, take);
  for (const [name, value] of Object.entries({ ...server.env, ...server.headers })) {
    if (value && valueWithoutKeys(name, value, () => false) === '') {
      keys.push(value.replace(/^(?:basic|bearer|token)\s+/i, ''));
    } else withoutKeysIn(value, take, value.includes('://'));
  }
  return keys;
}

/** Addresses and JSON write some signs in another way. */
function formsOf(key: string): string[] {
  const forms = [key, encodeURIComponent(key), JSON.stringify(key).slice(1, -1)];
  try {
    return [...forms, decodeURIComponent(key)];
  } catch {
    return forms;
  }
}
