import { isRecord } from '../../../shared/isRecord.ts';
import type { ConnectorAgents } from '../../../shared/records/connectors.ts';
import { dictionary } from '../dictionary.ts';
import { refuse } from '../refusals.ts';
import type { FeishuSettings } from './state.ts';

const MAX_CHATS = 500;

/** The settings with what the user has changed in the routing; a patch of which a part is wrong changes nothing. */
export function configured(settings: FeishuSettings, patch: Record<string, unknown>): FeishuSettings {
  const next = { ...settings };
  if (patch.agents !== undefined) next.agents = readAgents(patch.agents);
  if (patch.defaultAgentId !== undefined) {
    const id = patch.defaultAgentId;
    if (id !== null && !(typeof id === 'string' && next.agents[id])) throw refuse('feishuUnknownDefault');
    next.defaultAgentId = id;
  }
  if (patch.allowChats !== undefined) next.allowChats = readChats(patch.allowChats);
  if (patch.bindings !== undefined) next.bindings = readBindings(patch.bindings, next.agents);
  return next;
}

function readAgents(agents: unknown): ConnectorAgents {
  if (!isRecord(agents)) throw refuse('feishuAgentsNoObject');
  const entries = Object.entries(agents).map(([id, entry]) => {
    const { name, alias } = isRecord(entry) ? entry : {};
    const called = String(name || id);
    return [id, { name: called, alias: String(alias || called) }];
  });
  return dictionary(Object.fromEntries(entries));
}

function readChats(chats: unknown): string[] {
  if (!Array.isArray(chats) || !chats.every(chat => typeof chat === 'string'))
    throw refuse('feishuChatsNoTexts');
  const ids = chats.map(chat => chat.trim()).filter(Boolean);
  return [...new Set(ids)].slice(0, MAX_CHATS);
}

function readBindings(bindings: unknown, agents: ConnectorAgents): FeishuSettings['bindings'] {
  if (!isRecord(bindings)) throw refuse('feishuBindingsNoObject');
  const entries = Object.entries(bindings).filter(([, id]) => id !== null && id !== '') as [string, string][];
  if (!entries.every(([, id]) => typeof id === 'string' && agents[id])) throw refuse('feishuUnknownBinding');
  return dictionary(Object.fromEntries(entries));
}
