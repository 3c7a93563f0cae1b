import { shallowReactive } from 'vue';
import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import type { PersonaText } from '../../../server/shared/records/runtime.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { translate as t } from '../i18n.ts';

type NamedAgent = Pick<ChatAgent, 'id' | 'name'>;
type Named = { id: string; name?: PersonaText };

/** What users know the runtimes as; agents of the workbench itself need no word for theirs. */
const RUNTIMES: Record<string, string> = {
  CrewAI: '',
  openclaw: 'WebSocket',
  hermes: 'HTTP-A',
  deerflow: 'HTTP-B',
};

/** The agent that a record names by its id, with or without the name of an adapter. */
export function findAgent<Agent extends NamedAgent>(
  agents: Agent[],
  reference: string | null | undefined,
): Agent | undefined {
  const wanted = reference?.toLowerCase();
  if (!wanted) return undefined;
  return (
    agents.find(({ id }) => id.toLowerCase() === wanted) ??
    agents.find(({ id }) => id.toLowerCase().endsWith(`:${wanted}`))
  );
}

/** What deleted agents were called, by their bare ids. */
export const formerNames = shallowReactive<Record<string, string>>({});

export const wasDeleted = (agents: NamedAgent[], reference: string | null | undefined): boolean =>
  !findAgent(agents, reference) && bare(reference) in formerNames;

/** How an agent is called, or was; one that nobody knows any more by its id. */
export const agentName = (agents: NamedAgent[], reference: string | null | undefined): string =>
  findAgent(agents, reference)?.name || formerNames[bare(reference)] || reference || '';

/** The name by which something is chosen or deleted; where others have the same one, the id tells them apart. */
export function distinctName(all: Named[], { id, name }: Named): string {
  const own = String(name || id);
  const isShared = all.some(other => other.id !== id && String(other.name) === own);
  return isShared ? `${own} (${bare(id)})` : own;
}

/** An agent that is still chosen somewhere, and can't be found among the others. */
export function missingAgent(agents: NamedAgent[], reference: string): string {
  const name = agentName(agents, reference);
  return wasDeleted(agents, reference) ? t('common.deletedAgent', { name }) : name;
}

const STATUS_DOTS: Record<string, string> = { idle: 'dot--ok', online: 'dot--ok', busy: 'dot--warn' };

/** The colour that tells whether an agent is free, at work or away. */
export const statusDot = (agent: Pick<ChatAgent, 'status'> | undefined): string =>
  STATUS_DOTS[agent?.status ?? ''] ?? 'dot--off';

/** An agent as it is offered where one is chosen, with the runtime that it comes from; `mark` says more about it. */
export function agentLabel({ name, adapter }: { name: string; adapter?: string }, mark = ''): string {
  const runtime = RUNTIMES[adapter ?? ''] ?? adapter;
  const marked = mark.endsWith(']') ? `${mark} ${name}` : mark + name;
  return runtime ? `[${runtime}] ${marked}` : marked;
}
