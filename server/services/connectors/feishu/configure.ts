/*
 * Lays a patch of the routing over a copy of the settings, so a refusal halfway leaves those of
 * the caller untouched. The agents are read first, because the default agent and the bindings are
 * checked against the new list where the patch brings one. A field that the patch leaves out keeps
 * its value.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type { ConnectorAgents } from '../../../shared/records/connectors.ts';
import { dictionary } from '../dictionary.ts';
import { readAgents, readIds } from '../patches.ts';
import { refusal } from '../refusals.ts';
import type { FeishuSettings } from './state.ts';

/** The settings with what the user has changed in the routing; a patch of which a part is wrong changes nothing. */
export function configured(settings: FeishuSettings, patch: Record<string, unknown>): FeishuSettings {
  const next = { ...settings };
  if (patch.agents !== undefined) next.agents = readAgents(patch.agents);
  if (patch.defaultAgentId !== undefined) {
    const id = patch.defaultAgentId;
    // Null passes, as it takes the default away.
    if (id !== null && !(typeof id === 'string' && next.agents[id])) throw refusal('feishuUnknownDefault');
    next.defaultAgentId = id;
  }
  if (patch.allowChats !== undefined) next.allowChats = readIds('allowChats', patch.allowChats);
  if (patch.bindings !== undefined) next.bindings = readBindings(patch.bindings, next.agents);
  return next;
}

/**
 * Null or an empty string unbinds a chat: { oc_1: 'ann', oc_2: null } keeps oc_1 alone.
 */
function readBindings(bindings: unknown, agents: ConnectorAgents): FeishuSettings['bindings'] {
  if (!isRecord(bindings)) throw refusal('bindingsNoObject');
  const entries = Object.entries(bindings).filter(([, id]) => id !== null && id !== '') as [string, string][];
  if (!entries.every(([, id]) => typeof id === 'string' && agents[id])) throw refusal('feishuUnknownBinding');
  return dictionary(Object.fromEntries(entries));
}
