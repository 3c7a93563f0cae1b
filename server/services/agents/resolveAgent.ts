import { existsSync } from 'node:fs';
import { bare } from '../../shared/rules/agentId.ts';
import { agentIds, parseAgentMd, personaFile } from '../../storage/personas/index.ts';

/**
 * The agent id that a person or a model means by an id, an id with an adapter prefix, or a display name.
 * An unknown reference comes back without its prefix, so that it stays visibly unknown.
 */
export function resolveAgentId(reference: string): string {
  if (!reference || typeof reference !== 'string') return reference;
  const id = bare(reference);
  const file = personaFile(id);
  if (file && existsSync(file)) return id;
  return agentIds().find(agentId => String(parseAgentMd(agentId)?.name) === id) ?? id;
}
