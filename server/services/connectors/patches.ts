import { isRecord } from '../../shared/isRecord.ts';
import type { ConnectorAgents } from '../../shared/records/connectors.ts';
import { dictionary } from './dictionary.ts';
import { refusal } from './refusals.ts';

const MAX_IDS = 500;

/** The agents of a settings patch, each with a name by which it is called. */
export function readAgents(agents: unknown): ConnectorAgents {
  if (!isRecord(agents)) throw refusal('agentsNoObject');
  const entries = Object.entries(agents).map(([id, entry]) => {
    const { name, alias } = isRecord(entry) ? entry : {};
    const called = String(name || id);
    return [id, { name: called, alias: String(alias || called) }];
  });
  return dictionary(Object.fromEntries(entries));
}

/** A list of ids of people or chats. */
export function readIds(name: string, ids: unknown): string[] {
  if (!Array.isArray(ids) || !ids.every(id => typeof id === 'string')) throw refusal('idsNoTexts', { name });
  return [...new Set(ids.map(id => id.trim()).filter(Boolean))].slice(0, MAX_IDS);
}
