import { addListener } from '../../events/sse.ts';
import type { ConnectorAgents } from '../../shared/records/connectors.ts';
import { listAgents } from '../agents/index.ts';
import { dictionary } from './dictionary.ts';

const AGENT_EVENTS = ['agent_created', 'agent_updated', 'agent_deleted'];

/**
 * The agents that can be reached, each with a name of its own. An alias that the user has chosen stays; otherwise it
 * is the agent's name, or its id where another agent has that name.
 */
export function aliasAgents(known: ConnectorAgents): ConnectorAgents {
  const taken = new Set<string>();
  const agents = dictionary<ConnectorAgents[string]>();
  for (const { id, name: given } of listAgents()) {
    const name = given ? String(given) : id;
    const before = known[id];
    const isChosen = before?.alias && before.alias !== before.name && before.alias !== id;
    const wanted = isChosen ? before.alias : name;
    const alias = taken.has(wanted.toLowerCase()) ? id : wanted;
    taken.add(alias.toLowerCase());
    agents[id] = { name, alias };
  }
  return agents;
}

/** Calls `update` whenever agents come, change or go, until the returned function is called. */
export function followAgents(update: () => void): () => void {
  return addListener(event => {
    if (AGENT_EVENTS.includes(event)) update();
  });
}
