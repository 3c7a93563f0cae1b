import { bare } from '../../shared/rules/agentId.ts';
import { agentIds, parseAgentMd } from '../../storage/personas/index.ts';

/**
 * The agent id that a person or a model means by an id, an id with an adapter prefix, or a display name.
 * An unknown reference comes back without its prefix, so that it stays visibly unknown.
 */
export function resolveAgentId(reference: string): string {
  if (!reference || typeof reference !== 'string') return reference;
  const id = bare(reference);
  const ids = agentIds();
  if (ids.includes(id)) return id;
  const isCalledSo = (agentId: string) => String(parseAgentMd(agentId)?.name) === id;
  return ids.find(isCalledSo) ?? ids.find(agentId => agentId.toLowerCase() === id.toLowerCase()) ?? id;
}
