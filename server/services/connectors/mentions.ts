import type { ConnectorAgents } from '../../shared/records/connectors.ts';

/** What a message asks of whom. */
export interface Mention {
  /** Null when nobody here is called so. */
  agentId: string | null;
  /** The message without the mention. */
  text: string;
}

/** Whom a message is for, as far as that is clear, and what it asks. */
export interface Route extends Mention {
  /** It says itself whom it is for. */
  isNamed: boolean;
}

/** Between a name and what is said to it. */
const SEPARATOR = /^[\s,，:：]+/;

/** The mention with which a message begins, in whatever letter case; null when it mentions nobody. */
export function readMention(message: string, agents: ConnectorAgents): Mention | null {
  const text = message.trim();
  if (!text.startsWith('@')) return null;
  const byLength = Object.entries(agents)
    .map(([id, { alias, name }]) => ({ id, alias: alias || name || id }))
    .sort((a, b) => b.alias.length - a.alias.length);
  for (const { id, alias } of byLength) {
    const rest = afterName(text, alias, name => name.toLowerCase());
    if (rest !== null) return { agentId: id, text: rest };
  }
  return { agentId: null, text };
}

/** What follows the mention of a name; null when the text doesn't begin with that. */
export function afterName(text: string, name: string, fold = (part: string) => part): string | null {
  if (!name || fold(text.slice(1, name.length + 1)) !== fold(name) || text[0] !== '@') return null;
  const rest = text.slice(name.length + 1);
  return rest === '' || SEPARATOR.test(rest) ? rest.replace(SEPARATOR, '').trim() : null;
}
