import type { CrewDefinition, PersonaText } from '../../shared/records/runtime.ts';
import { oneLine } from '../../shared/rules/text/oneLine.ts';
import { formerAgentNames, parseAgentMd } from '../../storage/personas/index.ts';
import type { CrewRosterEntry } from './types.ts';

const LONGEST_NAME = 80;

/** The members in the order in which they speak. */
export function buildRoster({
  agentIds,
  memberSpeakModes,
  managerAgentId,
}: CrewDefinition): CrewRosterEntry[] {
  return agentIds.map(agentId => {
    const persona = parseAgentMd(agentId);
    return {
      agentId,
      name: memberName(agentId, persona),
      role: textOf(persona?.role),
      goal: textOf(persona?.goal),
      speakMode: memberSpeakModes[agentId] ?? 'free',
      isManager: agentId === managerAgentId,
    };
  });
}

/** What the others call a member, also one who was deleted: no name can pass for what somebody else has said. */
export function memberName(agentId: string, persona = parseAgentMd(agentId)): string {
  return oneLine(textOf(persona?.name) || formerAgentNames()[agentId] || agentId, LONGEST_NAME);
}

/** Who leads; the first member where nobody was chosen. */
export function managerOf(roster: CrewRosterEntry[]): CrewRosterEntry {
  return roster.find(({ isManager }) => isManager) ?? roster[0]!;
}

/** The members whose names stand in the user's message. */
export function detectMentions(roster: CrewRosterEntry[], message: string): string[] {
  return roster.filter(({ name }) => name && message.includes(name)).map(({ agentId }) => agentId);
}

/** Persona files that were written by hand may quote their texts. */
function textOf(value: PersonaText | undefined): string {
  return String(value ?? '').replace(/^'(.*)'$/s, '$1');
}
