import { existsSync, readdirSync } from 'node:fs';
import { basename } from 'node:path';
import { bare } from '../../shared/agentId.ts';
import { AGENTS_DIR, parseAgentMd, personaFile } from './persona.ts';

/**
 * The agent id that a person or a model means by an id, an id with an adapter prefix, or a display name.
 * An unknown reference comes back without its prefix, so that it stays visibly unknown.
 */
export function resolveAgentId<Reference>(reference: Reference): Reference | string {
  if (typeof reference !== 'string' || reference === '') return reference;
  const id = bare(reference);
  const file = personaFile(id);
  if (file && existsSync(file)) return id;
  return agentIds().find(agentId => parseAgentMd(agentId)?.name === id) ?? id;
}

/** Every agent that has a persona file, readable or not. */
export function agentIds(): string[] {
  try {
    return readdirSync(AGENTS_DIR)
      .filter(file => file.endsWith('.md'))
      .map(file => basename(file, '.md'));
  } catch {
    return [];
  }
}
